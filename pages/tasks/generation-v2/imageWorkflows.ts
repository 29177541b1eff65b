import { UserRefusal } from '../../../contracts/errors/customerMessage';
import type { BusinessMode } from '../../../contracts/values/businessMode';
import type { PageKey } from '../../../contracts/values/pages';
import type { StoredKey } from '../../../contracts/values/storedKeys';
import type { WorkspaceKey } from '../../../contracts/values/workspaces';
import { type AccountScope, scopedStorageKey } from '../../base/accountScope';
import type { GenerationTask } from '../records/GenerationTask';

/** A page and a workspace: together they identify a journal. */
export interface ImageWorkflow {
  page: PageKey;
  workspace: WorkspaceKey;
}

export const DEFAULT_IMAGE_WORKFLOW: ImageWorkflow = { page: 'multi_image', workspace: 'poster' };

/** The pages that journal v2 requests. Each workspace maps to the service workflow whose limits apply. */
export const IMAGE_RECOVERY_WORKFLOWS = {
  buyer_show: { buyer_show: 'buyer_show' },
  buyer_show_batch: { buyer_show: 'buyer_show' },
  canvas: { poster: 'poster' },
  multi_image: { poster: 'poster', multi_image: 'multi_image' },
  white: { white_bg: 'white_bg' },
  sku_image: { image: 'sku_image' },
  outfit_batch: { poster: 'hot_clone_image' },
  pose_generation: { poster: 'poster' },
  poster: { poster: 'poster' },
  detail: { detail: 'detail' },
  batch: { product_main: 'product_main', detail: 'detail' },
  hot_clone: { poster: 'hot_clone_image' },
  ecommerce_set_designer: { multi_image: 'ecommerce_set', poster: 'poster' },
  product_package: {
    product_main: 'product_main',
    white_bg: 'white_bg',
    detail: 'detail',
    image: 'sku_image',
  },
} as const satisfies Workspaces;

type Workspaces = { readonly [Page in PageKey]?: { readonly [workspace: string]: string } };

export type JournalledPage = keyof typeof IMAGE_RECOVERY_WORKFLOWS;

const workspacesOf = (page: PageKey) => (IMAGE_RECOVERY_WORKFLOWS as Workspaces)[page] ?? {};

const isRegistered = ({ page, workspace }: ImageWorkflow): boolean =>
  Object.hasOwn(workspacesOf(page), workspace);

export function assertImageWorkflow(workflow: ImageWorkflow): void {
  if (!isRegistered(workflow)) throw new UserRefusal('未登记的图片恢复工作流，不能跨页面读写原请求');
}

export function capabilityWorkflowOf({ page, workspace }: ImageWorkflow): string {
  const id = workspacesOf(page)[workspace];
  if (!id) throw new UserRefusal('图片能力与恢复工作流不一致');
  return id;
}

/** These pages keep one list for all their workspaces. */
const PAGES_WITH_ONE_LIST: readonly PageKey[] = ['multi_image', 'white', 'sku_image'];

export function pendingImageStorageKey(
  businessMode: BusinessMode,
  scope: AccountScope,
  workflow: ImageWorkflow,
): StoredKey {
  assertImageWorkflow(workflow);
  const { page, workspace } = workflow;
  const list = PAGES_WITH_ONE_LIST.includes(page) ? page : `${page}:${workspace}`;
  return scopedStorageKey(`orvx.image.pending.v1:${businessMode}:${list}`, scope);
}

/** Where the journal entry of a stored task is, when it can have one. */
export function pendingWorkflowForTask(task: GenerationTask): ImageWorkflow | undefined {
  const { page, generationRoute, selectedClientModel, regenerateRequest: request } = task;
  const isJournalled =
    page &&
    generationRoute === 'v2' &&
    selectedClientModel === 'image_gpt_2_5' &&
    request?.submitMethod === 'generation-v2' &&
    request.payload.model === 'image_gpt_2_5';
  if (!isJournalled) return undefined;
  const workflow = { page, workspace: String(request.payload.workspace) };
  if (!isRegistered(workflow)) return undefined;
  return page === 'multi_image' ? DEFAULT_IMAGE_WORKFLOW : workflow;
}
