import type { BusinessMode } from '../../../contracts/values/businessMode';
import { type PageKey, workspaceKey } from '../../../contracts/values/pages';
import type { AccountSession } from '../../api/AccountSession';
import type { ApiClient } from '../../api/ApiClient';
import { announceQuotaChange } from '../../api/quotaChange';
import { currentAccountScope } from '../../base/accountScope';
import { isDefiniteRefusal } from '../../canvas/document/canvasProtocol';
import { hasOpenPoseChanges } from '../../pose/change/hasOpenPoseChanges';
import { GenerationV2Workflow } from '../../tasks/generation-v2/GenerationV2Workflow';
import { readPendingImageRequests } from '../../tasks/generation-v2/imageJournal';
import {
  IMAGE_RECOVERY_WORKFLOWS,
  type ImageWorkflow,
  type JournalledPage,
  pendingImageStorageKey,
} from '../../tasks/generation-v2/imageWorkflows';
import type { PrepareResult } from '../../tasks/generation-v2/settleImageRequest';
import { type LegacyRunnerPage, loadLegacyPending } from '../../tasks/pose-receipts/legacyJournal';
import { isUnfinished, isUnsettled } from '../../tasks/records/GenerationTask';
import { loadGenerationTasks } from '../../tasks/records/generationTaskStore';
import type { RootStore } from '../RootStore';
import { AGENT_JOURNALS, CANVAS_JOURNAL, DIGITAL_HUMAN_JOURNAL, openJournals } from './openJournals';

const BUSINESS_MODES = ['domestic', 'crossBorder'] as const;
const RUNNER_PAGES: readonly LegacyRunnerPage[] = ['outfit_batch', 'pose_generation'];
const SET_PAGE = 'ecommerce_set_designer';

/** The other pages with v2 journals have code of their own that follows their requests. */
type FollowedPage = Exclude<JournalledPage, LegacyRunnerPage | typeof SET_PAGE>;

/** How a page turns the service's pictures into those that it saves. */
const PREPARATIONS: Record<FollowedPage, 'as they are' | (() => Promise<PrepareResult>)> = {
  batch: async () => (await import('../../product/batch/buildDetailGpt25Lines')).prepareDetailCollage,
  buyer_show: async () => (await import('../../product/buyer-show/buyerShowTask')).buyerShowSliceSpec,
  buyer_show_batch: async () => (await import('../../product/buyer-show/buyerShowTask')).buyerShowSliceSpec,
  detail: async () => (await import('../../image/workspace/v2GenerationRequest')).prepareV2Result,
  poster: async () => (await import('../../image/workspace/v2GenerationRequest')).prepareV2Result,
  product_package: async () =>
    (await import('../../product/package/preparePackageResult')).preparePackageResult,
  canvas: 'as they are',
  hot_clone: 'as they are',
  multi_image: 'as they are',
  sku_image: 'as they are',
  white: 'as they are',
};

const isFollowed = (page: PageKey): page is FollowedPage => Object.hasOwn(PREPARATIONS, page);

/** An unreadable journal is left to its page, which reports it. */
function holdsAny(read: () => readonly unknown[]): boolean {
  try {
    return read().length > 0;
  } catch {
    return false;
  }
}

/** The journals of v2 requests; some pages keep one for several workspaces. */
function imageJournals(businessMode: BusinessMode): ImageWorkflow[] {
  const workflows = Object.entries(IMAGE_RECOVERY_WORKFLOWS).flatMap(([page, workspaces]) =>
    Object.keys(workspaces).map((workspace): ImageWorkflow => ({ page: page as PageKey, workspace })),
  );
  const byKey = new Map(
    workflows.map((workflow) => [
      pendingImageStorageKey(businessMode, currentAccountScope(), workflow),
      workflow,
    ]),
  );
  return [...byKey.values()].filter((workflow) =>
    holdsAny(() => readPendingImageRequests(businessMode, undefined, workflow)),
  );
}

function followImages(
  apiClient: ApiClient,
  businessMode: BusinessMode,
  workflow: ImageWorkflow,
  page: FollowedPage,
) {
  const load = PREPARATIONS[page];
  const prepareResult: PrepareResult | undefined =
    load === 'as they are' ? undefined : async (task, receipt) => (await load())(task, receipt);
  const view = { draftRevisionRef: { current: 0 }, prepareResult };
  const runner = new GenerationV2Workflow({
    apiClient,
    businessMode,
    pendingWorkflow: workflow,
    page: () => view,
  });
  runner.start();
  return () => runner.stop();
}

async function loadBatches(apiClient: ApiClient, businessMode: BusinessMode, page: LegacyRunnerPage) {
  const { BatchRunners } = await import('../../pose/BatchRunners');
  return () => {
    const runners = new BatchRunners(apiClient, businessMode, page);
    runners.start();
    // Its page can't continue what was never sent, and cancels it too.
    if (page === 'outfit_batch') void runners.cancelUnsent(runners.unsent().map(({ id }) => id));
    return () => runners.stop();
  };
}

async function loadPoseChanges(apiClient: ApiClient) {
  const { createPoseWorkspace } = await import('../../pose/change/store/createPoseWorkspace');
  return () => createPoseWorkspace(apiClient, currentAccountScope().accountScope).mount();
}

async function loadSets(apiClient: ApiClient, session: AccountSession, businessMode: BusinessMode) {
  const [{ followSets }, { SetDesigner }] = await Promise.all([
    import('../../ecommerce-set/startSetDesigner'),
    import('../../ecommerce-set/state/SetDesigner'),
  ]);
  return () => followSets(new SetDesigner({ apiClient, session, businessMode }));
}

async function loadPackages(businessMode: BusinessMode) {
  const { keepLegacyReports } = await import('../../product/package/packageReports');
  return () => keepLegacyReports(businessMode, () => {});
}

async function loadBatchLines(apiClient: ApiClient, session: AccountSession) {
  const [{ LegacyVideoRecovery }, { isLegacyBatchLine }] = await Promise.all([
    import('../../tasks/recovery/LegacyVideoRecovery'),
    import('../../product/batch/batchGroups'),
  ]);
  return () => {
    const recovery = new LegacyVideoRecovery(apiClient, session.actor_user_id, isLegacyBatchLine);
    recovery.start();
    return () => recovery.stop();
  };
}

async function loadDigitalHuman(apiClient: ApiClient) {
  const { TaskTracker } = await import('../../digital-human/tasks/TaskTracker');
  return () => new TaskTracker(apiClient, () => {}).start();
}

async function loadCanvas(apiClient: ApiClient, canvasId: string) {
  const [{ createCanvasDocument }, isGone] = await Promise.all([
    import('../../canvas/store/createCanvasDocument'),
    // It may have been deleted since.
    apiClient.getCanvas(canvasId).then(() => false, isDefiniteRefusal),
  ]);
  return () => {
    if (isGone) return () => {};
    const canvas = createCanvasDocument(apiClient, canvasId, { onQuotaChanged: announceQuotaChange });
    void canvas.open();
    return canvas.close;
  };
}

/** The canvases with a run that has not been seen to end. */
function openCanvasIds(accountScope: string): string[] {
  return openJournals(CANVAS_JOURNAL, accountScope).map((key) => {
    const [id = ''] = key.slice(CANVAS_JOURNAL.length).split(':');
    return decodeURIComponent(id);
  });
}

/**
 * Follows and saves what earlier sessions have left open, until its page is opened and does so itself. Returns the
 * stop.
 */
export function followOpenRequests(
  apiClient: ApiClient,
  session: AccountSession,
  root: Pick<RootStore, 'getState' | 'subscribe' | 'keepPage'>,
): () => void {
  const { accountScope } = currentAccountScope();
  const ends = new Set<() => void>();
  let isOver = false;

  /** Without a market, the pages of both show the same work. */
  async function follow(
    page: PageKey,
    businessMode: BusinessMode | undefined,
    loading: Promise<() => () => void>,
  ): Promise<void> {
    const keys = (businessMode ? [businessMode] : BUSINESS_MODES).map((mode) => workspaceKey(mode, page));
    const isMounted = () => root.getState().navigation.kept.some(({ key }) => keys.includes(key));
    const start = await loading;
    // While the code loaded, the page may have been opened, or another account may have signed in.
    if (isOver || isMounted()) return;
    const stop = start();
    const unsubscribe = root.subscribe(() => isMounted() && end());
    const end = () => {
      unsubscribe();
      ends.delete(end);
      stop();
    };
    ends.add(end);
  }

  const open = loadGenerationTasks().filter((task) => isUnfinished(task) || isUnsettled(task));
  for (const businessMode of BUSINESS_MODES) {
    const journals = imageJournals(businessMode);
    const isOpen = (page: PageKey) =>
      journals.some((workflow) => workflow.page === page) ||
      open.some((task) => task.page === page && task.businessMode === businessMode);
    for (const workflow of journals) {
      const { page } = workflow;
      if (!isFollowed(page)) continue;
      const start = () => followImages(apiClient, businessMode, workflow, page);
      void follow(page, businessMode, Promise.resolve(start));
    }
    for (const page of RUNNER_PAGES) {
      if (isOpen(page) || holdsAny(() => loadLegacyPending(businessMode, undefined, page)))
        void follow(page, businessMode, loadBatches(apiClient, businessMode, page));
    }
    if (isOpen(SET_PAGE)) void follow(SET_PAGE, businessMode, loadSets(apiClient, session, businessMode));
    if (isOpen('product_package')) void follow('product_package', businessMode, loadPackages(businessMode));
  }
  if (open.some(({ page }) => page === 'batch'))
    void follow('batch', undefined, loadBatchLines(apiClient, session));
  if (hasOpenPoseChanges(accountScope)) void follow('pose_studio', undefined, loadPoseChanges(apiClient));
  if (openJournals(DIGITAL_HUMAN_JOURNAL, accountScope).length > 0)
    void follow('digital_human', undefined, loadDigitalHuman(apiClient));
  for (const id of openCanvasIds(accountScope)) void follow('canvas', undefined, loadCanvas(apiClient, id));
  // Its local steps must not be interrupted, so the page itself takes them up, hidden.
  if (AGENT_JOURNALS.some((prefix) => openJournals(prefix, accountScope).length > 0))
    root.keepPage({ businessMode: 'domestic', page: 'ai_agent_workflow' });
  return () => {
    isOver = true;
    for (const end of ends) end();
  };
}
