import { UserRefusal } from '../../../contracts/errors/customerMessage';
import {
  isMannequinCondition,
  isPoseId,
  MANNEQUIN_VERSION_TRANSPARENT,
  type PoseAsset,
  type PoseListPage,
  type PoseTemplate,
} from '../../../contracts/pose/poseAssets';
import { isNonBlankText } from '../../../contracts/values/fieldText';
import type { ApiClient } from '../../api/ApiClient';
import { whileCurrent } from '../assertStillCurrent';

/** One of the account's confirmed mannequins, as pose generation binds it. */
export interface MyMannequinPose {
  assetId: string;
  receiptId: string;
  conditionVersion: string;
  name: string;
  /** The mannequin. */
  previewUrl: string;
  /** The photo that it was made from. */
  displayPreviewUrl?: string;
}

export interface Paging {
  pageSize: number;
  maxPages: number;
  cursorPattern: RegExp;
  invalidPage: string;
  invalidCursor: string;
  tooManyPages: string;
}

const MY_POSE_PAGING: Paging = {
  pageSize: 20,
  maxPages: 100,
  cursorPattern: /^[ -~\u0080-\uffff]{1,2048}$/,
  invalidPage: '我的姿势列表无效',
  invalidCursor: '我的姿势分页异常',
  tooManyPages: '我的姿势数量过多，请分批整理',
};

const TEMPLATE_PAGING: Paging = {
  pageSize: 50,
  maxPages: 20,
  cursorPattern: /^\d{1,10}$/,
  invalidPage: '姿势库列表无效',
  invalidCursor: '姿势库分页异常',
  tooManyPages: '姿势库条目过多，请缩小筛选范围',
};

type ListPage<Item> = (cursor: string) => Promise<PoseListPage<Item>>;

export async function listAllPages<Item>(listPage: ListPage<Item>, isCurrent: () => boolean, paging: Paging) {
  const items: Item[] = [];
  const cursors = [''];
  while (cursors.length <= paging.maxPages) {
    const page = await whileCurrent(isCurrent, () => listPage(cursors.at(-1) ?? ''));
    if (!Array.isArray(page?.items) || page.items.length > paging.pageSize) {
      throw new UserRefusal(paging.invalidPage);
    }
    items.push(...page.items.filter(Boolean));
    const cursor = page.nextCursor;
    if (!cursor) return items;
    if (typeof cursor !== 'string' || !paging.cursorPattern.test(cursor) || cursors.includes(cursor)) {
      throw new UserRefusal(paging.invalidCursor);
    }
    cursors.push(cursor);
  }
  throw new UserRefusal(paging.tooManyPages);
}

export const listAllMyPoses = <Item>(listPage: ListPage<Item>, isCurrent: () => boolean): Promise<Item[]> =>
  listAllPages(listPage, isCurrent, MY_POSE_PAGING);

const isHttps = (value: unknown): value is string => typeof value === 'string' && /^https:\/\//i.test(value);

function toMyMannequinPose(asset: PoseAsset): MyMannequinPose | null {
  const { referenceAssetId: assetId, conditionReceiptId: receiptId, mannequinPreviewUrl: previewUrl } = asset;
  if (asset.status !== 'ready' || !isMannequinCondition(asset) || !isHttps(previewUrl)) return null;
  if (!isPoseId(assetId) || !isPoseId(receiptId) || !isPoseId(asset.mannequinAssetId)) return null;
  return {
    assetId,
    receiptId,
    conditionVersion: asset.conditionVersion ?? '',
    name: `我的姿势 ${assetId.slice(-8)}`,
    previewUrl,
    ...(isHttps(asset.referencePreviewUrl) && { displayPreviewUrl: asset.referencePreviewUrl }),
  };
}

/** One pose per photo; a transparent mannequin replaces an opaque one. */
export async function listMyMannequinPoses(
  api: Pick<ApiClient, 'listPoseAssets'>,
  isCurrent: () => boolean,
): Promise<MyMannequinPose[]> {
  const poses = new Map<string, MyMannequinPose>();
  for (const asset of await listAllMyPoses((cursor) => api.listPoseAssets(cursor, 'mannequin'), isCurrent)) {
    const pose = toMyMannequinPose(asset);
    if (pose && (!poses.has(pose.assetId) || pose.conditionVersion === MANNEQUIN_VERSION_TRANSPARENT)) {
      poses.set(pose.assetId, pose);
    }
  }
  return [...poses.values()];
}

export async function listUploadedPoseOriginals(
  api: Pick<ApiClient, 'listPoseUploadedReferences'>,
  isCurrent: () => boolean,
): Promise<{ assetId: string; previewUrl: string }[]> {
  const assets = await listAllMyPoses((cursor) => api.listPoseUploadedReferences(cursor), isCurrent);
  return assets.flatMap(({ status, referenceAssetId: assetId, referencePreviewUrl: previewUrl }) =>
    status === 'uploaded' && isPoseId(assetId) && isHttps(previewUrl) ? [{ assetId, previewUrl }] : [],
  );
}

const hasReadyMannequin = (template: PoseTemplate) =>
  template.mannequinStatus === 'ready' && isMannequinCondition(template);

export async function listPoseLibraryTemplates(
  api: Pick<ApiClient, 'listPoseTemplates'>,
  isCurrent: () => boolean,
): Promise<PoseTemplate[]> {
  const listPage = (cursor: string) =>
    api.listPoseTemplates({ limit: TEMPLATE_PAGING.pageSize, conditionKind: 'mannequin', cursor });
  const templates = new Map<string, PoseTemplate>();
  for (const template of await listAllPages(listPage, isCurrent, TEMPLATE_PAGING)) {
    const { templateId, enabled, mannequinAssetId, mannequinPreviewUrl } = template;
    const isUsable =
      enabled !== false && hasReadyMannequin(template) && mannequinAssetId && isHttps(mannequinPreviewUrl);
    if (isUsable && isNonBlankText(templateId) && !templates.has(templateId))
      templates.set(templateId, template);
  }
  return [...templates.values()];
}

/** Stricter than `listPoseLibraryTemplates`: a template must say that it is enabled. */
export const filterUsablePoseTemplates = (templates: readonly PoseTemplate[]): PoseTemplate[] =>
  templates.filter((template) => template?.enabled === true && hasReadyMannequin(template));

/** New items replace those with the same key in place; the others are appended. */
export const mergeByKey = <Item>(
  list: readonly Item[],
  items: readonly Item[],
  keyOf: (item: Item) => string,
): Item[] => [...new Map([...list, ...items].map((item) => [keyOf(item), item])).values()];
