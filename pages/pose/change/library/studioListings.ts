import { UserRefusal } from '../../../../contracts/errors/customerMessage';
import {
  isMannequinCondition,
  MANNEQUIN_VERSION_OPAQUE,
  type PoseAsset,
  type PoseListPage,
  type PoseTemplate,
} from '../../../../contracts/pose/poseAssets';
import { isNonBlankText } from '../../../../contracts/values/fieldText';
import type { ApiClient } from '../../../api/ApiClient';
import { filterUsablePoseTemplates, listAllPages, mergeByKey, type Paging } from '../../library/poseLibrary';

/** A confirmed mannequin of the account. */
export interface ReadyMannequinPose {
  receiptId: string;
  referenceAssetId: string;
  referencePreviewUrl?: string;
  conditionVersion: string;
}

export interface StudioPage<Item> {
  items: Item[];
  /** Empty on the last page. */
  cursor: string;
}

/** The service can't change a pose with a transparent mannequin. */
export const canGenerateWith = (pose: ReadyMannequinPose): boolean =>
  pose.conditionVersion === MANNEQUIN_VERSION_OPAQUE;

const toReadyMannequinPoses = (assets: readonly PoseAsset[]): ReadyMannequinPose[] =>
  assets.flatMap((asset) => {
    const {
      conditionReceiptId: receiptId,
      referenceAssetId,
      referencePreviewUrl,
      conditionVersion = '',
    } = asset;
    const isReady =
      asset.status === 'ready' && isMannequinCondition(asset) && isNonBlankText(referenceAssetId);
    return isReady && isNonBlankText(receiptId)
      ? [{ receiptId, referenceAssetId, referencePreviewUrl, conditionVersion }]
      : [];
  });

function readPage<Sent, Item>(
  reply: PoseListPage<Sent>,
  refusal: string,
  keepUsable: (items: Sent[]) => Item[],
): StudioPage<Item> {
  if (!Array.isArray(reply?.items)) throw new UserRefusal(refusal);
  return { items: keepUsable(reply.items.filter(Boolean)), cursor: reply.nextCursor || '' };
}

export async function loadUploadedPosePage(api: Pick<ApiClient, 'listPoseUploadedReferences'>, cursor = '') {
  return readPage(await api.listPoseUploadedReferences(cursor), '云端姿势原图列表回执无效', (items) =>
    items.filter(({ status, referenceAssetId }) => status === 'uploaded' && isNonBlankText(referenceAssetId)),
  );
}

export async function loadReadyPosePage(api: Pick<ApiClient, 'listPoseAssets'>, cursor = '') {
  const reply = await api.listPoseAssets(cursor, 'mannequin');
  return readPage(reply, '云姿势列表回执无效', toReadyMannequinPoses);
}

const everyPage = (invalidPage: string, invalidCursor: string): Paging => ({
  pageSize: Infinity,
  maxPages: Infinity,
  cursorPattern: /./,
  invalidPage,
  invalidCursor,
  tooManyPages: '',
});

export async function listStudioPoseTemplates(
  api: Pick<ApiClient, 'listPoseTemplates'>,
  isCurrent: () => boolean,
): Promise<PoseTemplate[]> {
  const listPage = (cursor: string) =>
    api.listPoseTemplates({ limit: 50, cursor, conditionKind: 'mannequin' });
  const paging = everyPage('姿势模板列表回执无效', '姿势模板分页重复，请重试');
  const templates = filterUsablePoseTemplates(await listAllPages(listPage, isCurrent, paging));
  return mergeByKey([], templates, ({ templateId }) => templateId);
}

export async function listStudioReadyPoses(
  api: Pick<ApiClient, 'listPoseAssets'>,
  isCurrent: () => boolean,
): Promise<ReadyMannequinPose[]> {
  const listPage = (cursor: string) => api.listPoseAssets(cursor, 'mannequin');
  const paging = everyPage('我的姿势列表回执无效', '姿势列表分页重复，请重试');
  const poses = toReadyMannequinPoses(await listAllPages(listPage, isCurrent, paging));
  return mergeByKey([], poses, ({ receiptId }) => receiptId);
}
