/*
 * Swaps the pose reference in a task's stored request for one newly drawn from the pool of the
 * current draft. The stored references are checked first, so a request that can't be reused is
 * refused before anything is drawn or uploaded. Then a pose is drawn and uploaded, and the draw is
 * committed only once the new payload stands. The source task is left as it was; the result is a
 * copy.
 */
import { UserRefusal } from '../../../contracts/errors/customerMessage';
import {
  assertReferenceUrlsFresh,
  poseReferenceOrderForVersion,
} from '../../../contracts/pose/poseReferences';
import type { ApiClient } from '../../api/ApiClient';
import { makeScopeGuard } from '../../base/makeScopeGuard';
import { surroundings } from '../../base/surroundings';
import type { GenerationTask } from '../../tasks/records/GenerationTask';
import { materialTitle } from '../imageMaterials';
import type { PosePoolEntry } from './assignPoses';
import { poseDetails } from './buildPoseGenerationTask';
import { drawPoseRound } from './drawPoseRound';
import { drawsPoses, loadPoseGenerationDraft, roundPlaceOf } from './poseGenerationDraft';
import { uploadReference } from './ReferenceUploads';

/** The task with a newly drawn pose in its request; unchanged when the page repeats poses on purpose. */
export async function pickReplacementPose(source: GenerationTask, api: ApiClient): Promise<GenerationTask> {
  // Both pose ids are taken out of details, so the old ones can't survive in the result beside
  // what poseDetails sets.
  const {
    businessMode,
    details: { poseCustomAssetId, poseTemplateId = '', ...details } = {},
    regenerateRequest: request,
  } = source;
  const { draft } = loadPoseGenerationDraft(businessMode);
  if (!request || !drawsPoses(draft.settings)) return source;
  if (draft.pool.length === 0) throw new UserRefusal('请先在姿势参考生图中绑定姿势库，再重新生成。');
  const name = details.poseTemplateName || '原姿势';
  const replacedPose: PosePoolEntry = poseCustomAssetId
    ? { source: 'custom', assetId: poseCustomAssetId, name }
    : { templateId: poseTemplateId, name };
  const order = poseReferenceOrderForVersion(
    details.poseGenerationReferenceVersion,
    details.poseReferenceOrder,
  );
  if (order.length < 3) throw new UserRefusal('原任务缺少独立的姿势参考图');
  const isV2 = request.submitMethod === 'generation-v2';
  const old = request.payload[isV2 ? 'image_refs' : 'urls'];
  // The pose is found by its index in order, so both lists must match place by place.
  if (!Array.isArray(old) || old.length !== order.length) throw new UserRefusal('原任务的参考图不完整');
  // The old pose URL may have expired, as it gets replaced; the other URLs are sent again and must
  // still be fresh.
  if (!isV2)
    assertReferenceUrlsFresh(
      old.filter((_, index) => order[index] !== 'pose'),
      surroundings.now(),
    );

  const {
    picks: [pick],
    commit,
  } = await drawPoseRound({
    ...roundPlaceOf(businessMode, draft),
    api,
    pool: draft.pool,
    mode: draft.settings.mode,
    count: 1,
    isCurrent: makeScopeGuard(),
    replacedPose,
  });
  const upload = pick && (await uploadReference(api, pick.file, 'product', true));
  if (!upload || (isV2 && !upload.assetId)) throw new UserRefusal('新姿势尚未上传成功');
  // With the order model, garment, pose, places 0 and 1 keep their old entries and place 2 gets
  // the upload.
  const references = old.map((each, index) =>
    order[index] !== 'pose'
      ? each
      : isV2
        ? { role: 'reference_image', asset_id: upload.assetId }
        : upload.url,
  );
  const payload = { ...request.payload };
  // A URL request may hold the list under several names. Each one present is replaced, so none
  // still points to the old pose, and no absent field is added.
  for (const field of isV2 ? ['image_refs'] : ['urls', 'images', 'image_urls', 'reference_image_urls']) {
    if (payload[field]) payload[field] = references;
  }
  if (payload.image_url) payload.image_url = references[0];
  await commit();
  const title = `${materialTitle(details.poseGarmentName || source.workspace)} · ${pick.pose.name}`;
  return {
    ...source,
    title,
    details: { ...details, ...poseDetails(pick.pose) },
    regenerateRequest: { ...request, payload },
  };
}
