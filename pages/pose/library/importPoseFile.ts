/*
 * Turns the id of a custom pose or a template into a PNG file of its mannequin. Both imports find
 * the id in a listing and then share one download, which gets the bytes through the desktop bridge
 * and checks them. Every wait is given isCurrent, so that an outdated operation can end early. A
 * pose missing from the listing has its own error class, which tells it apart from an outage.
 */
import { UserRefusal } from '../../../contracts/errors/customerMessage';
import {
  isPoseId,
  MANNEQUIN_VERSION_TRANSPARENT,
  type PoseTemplate,
} from '../../../contracts/pose/poseAssets';
import { asPlainObject } from '../../../contracts/values/records';
import type { ApiClient } from '../../api/ApiClient';
import { assertStillCurrent, whileCurrent } from '../assertStillCurrent';
import { assertMannequinPng } from './poseFiles';
import { listMyMannequinPoses, listPoseLibraryTemplates, type MyMannequinPose } from './poseLibrary';

/** Shared by the imports of one operation, so that each kind of pose is listed once. */
export interface PoseListingCache {
  /**
   * Holds the promise, not the list, so imports that run at the same time wait for one request.
   */
  custom?: Promise<MyMannequinPose[]>;
  templates?: Promise<PoseTemplate[]>;
}

/** The pose is gone or no longer usable: callers skip it instead of failing. */
export class PoseEntryUnavailableError extends UserRefusal {}

/**
 * Never returns, so it can serve as a catch handler without changing the type of the listing.
 */
export function rethrowPoseLibraryError(error: unknown): never {
  const { name, status } = asPlainObject(error);
  // Status 0, 408 and 500 or above count as an outage: a 503 becomes the request to try later,
  // while a 404 is thrown on unchanged. So is an AbortError, even with status 0.
  const isOutage = status === 0 || status === 408 || (typeof status === 'number' && status >= 500);
  if (name === 'AbortError' || !isOutage) throw error;
  throw new UserRefusal('暂时无法读取姿势库，本次生图尚未提交。请稍后再试。', { cause: error });
}

export async function importMyPoseFile(
  api: Pick<ApiClient, 'listPoseAssets'>,
  assetId: string,
  isCurrent: () => boolean,
  cache: PoseListingCache = {},
): Promise<File> {
  if (!isPoseId(assetId)) throw new UserRefusal('我的姿势素材编号无效');
  const poses = await whileCurrent(isCurrent, () => {
    // A listing that failed stays in the cache too, so trying again takes a new cache.
    cache.custom ??= listMyMannequinPoses(api, isCurrent);
    return cache.custom.catch(rethrowPoseLibraryError);
  });
  const pose = poses.find((each) => each.assetId === assetId);
  if (!pose) throw new PoseEntryUnavailableError('我的姿势素材已失效，请重新绑定已完成的3D人偶姿势');
  // Custom poses are fetched by their receipt id; the asset id only finds the entry and names the
  // file.
  return downloadMannequinFile({ source: 'custom', conditionReceiptId: pose.receiptId }, isCurrent, {
    name: assetId,
    version: pose.conditionVersion,
    noBridge: '我的姿势人偶素材下载尚未就绪',
    failure: '我的姿势图片暂时无法导入，请刷新后重试',
  });
}

export async function importPoseTemplateFile(
  api: Pick<ApiClient, 'listPoseTemplates'>,
  templateId: string,
  isCurrent: () => boolean,
  cache: PoseListingCache = {},
): Promise<File> {
  if (!isPoseId(templateId)) throw new UserRefusal('姿势模板编号无效');
  const templates = await whileCurrent(isCurrent, () => {
    cache.templates ??= listPoseLibraryTemplates(api, isCurrent);
    return cache.templates.catch(rethrowPoseLibraryError);
  });
  const template = templates.find((each) => each.templateId === templateId);
  if (!template) throw new PoseEntryUnavailableError('姿势模板已失效，请刷新姿势库');
  return downloadMannequinFile({ source: 'template', templateId }, isCurrent, {
    name: templateId,
    version: template.conditionVersion,
    noBridge: '姿势模板导入尚未就绪',
    failure: '姿势模板图片暂时无法导入，请刷新姿势库后重试',
  });
}

async function downloadMannequinFile(
  request: Parameters<typeof orvanta.poseDownloadMannequin>[0],
  isCurrent: () => boolean,
  { name, version, noBridge, failure }: Record<'name' | 'version' | 'noBridge' | 'failure', string>,
): Promise<File> {
  if (!globalThis.orvanta?.poseDownloadMannequin) throw new UserRefusal(noBridge);
  const bytes = await whileCurrent(isCurrent, () =>
    orvanta.poseDownloadMannequin(request).catch((cause: unknown) => {
      // Comes first, so that a failure in an operation that is no longer current isn't reported as
      // a failed download.
      assertStillCurrent(isCurrent);
      throw new UserRefusal(failure, { cause });
    }),
  );
  // The listed version decides how strict the check is: the transparent one needs a PNG with full
  // colour and alpha.
  assertMannequinPng(bytes, version === MANNEQUIN_VERSION_TRANSPARENT);
  return new File([new Uint8Array(bytes)], `${name}.png`, { type: 'image/png' });
}
