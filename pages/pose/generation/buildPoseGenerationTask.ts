/*
 * Turns a pose draft and the uploaded references into the stored record of one output picture,
 * together with the request that produces it. The prompt numbers the pictures by their place in
 * the layout, so `references` must have the same order or the text would describe the wrong
 * picture. `poseRequest` builds the request alone, and `buildPoseGenerationTask` wraps it with the
 * details that identify the batch, pose, garment and background.
 */
import { assertReferenceUrlsFresh, POSE_REFERENCE_ROLE_LABELS } from '../../../contracts/pose/poseReferences';
import type { BusinessMode } from '../../../contracts/values/businessMode';
import { imageModelDisplayName, validateOrdinaryModelSelection } from '../../../contracts/values/imageModels';
import { twoDigits } from '../../../contracts/values/twoDigits';
import { workspaceLabel } from '../../../contracts/values/workspaces';
import type { AccountSession } from '../../api/AccountSession';
import { accountScopeOf } from '../../base/accountScope';
import { isoNow } from '../../base/isoNow';
import { surroundings } from '../../base/surroundings';
import { materialTitle } from '../imageMaterials';
import { ordinaryImageRequest } from '../ordinaryImageRequest';
import { type PosePoolEntry, poseKey } from './assignPoses';
import { layoutOf, type NamedAsset, type PoseGenerationDraft } from './poseGenerationDraft';
import type { UploadReceipt } from './ReferenceUploads';

interface PoseGenerationTaskInput {
  session: AccountSession;
  businessMode: BusinessMode;
  /**
   * Serves as the record's id and as the client request id of its request.
   */
  id: string;
  batchId: string;
  /**
   * Counts from 0. The title shows it plus one, while the job id uses it as it is.
   */
  index: number;
  draft: PoseGenerationDraft;
  garment: NamedAsset;
  garmentOutputNumber: number;
  pose: PosePoolEntry;
  /** In the order of the layout. */
  references: readonly UploadReceipt[];
  outputDir: string;
}

/**
 * Undefined for a key without a fixed role, which lets callers choose their own wording. The Map
 * sees only the table's own entries, whereas indexing the object with a key such as `constructor`
 * would find an inherited member.
 */
export const roleLabel = (key: string): string | undefined =>
  new Map(Object.entries(POSE_REFERENCE_ROLE_LABELS)).get(key);

/**
 * Prompt for the default layout. The text takes picture 1 to be the model, so it isn't used for a
 * custom order, and `garment` and `pose` must be among the keys.
 */
function poseRolePromptText(keys: readonly string[]): string {
  // Positions count from 1, and a missing key gives -1 + 1 = 0. With garment second, pose third
  // and no background, g = 2, p = 3 and b = 0, which selects the scene text without a background
  // picture.
  const [g, p, b] = ['garment', 'pose', 'background'].map((key) => keys.indexOf(key) + 1);
  const scene = b
    ? `图${b}仅提供拍摄背景。还原场景、透视、光线方向与色温，让模特自然融入；忽略背景参考里的人物、动作和商品。`
    : '画风、构图、景别与场景按用户提示词生成；未指定时尽量保留图1场景与风格。';
  return [
    '图1（第1张参考图）仅提供模特身份、脸部、发型、体型与肤色。保持同一模特，不要保留图1原有服装，不要使用图2或图3的人物身份。',
    `图${g}（第${g}张参考图）是服装的唯一来源。让图1模特穿上图${g}服装，保留服装的款式、颜色、纹理、材质、印花、文字与配饰；不要混入图1或图${p}的服装。`,
    `图${p}（第${p}张参考图）决定身体姿势：按图${p}摆放双臂、双手、双腿并还原肩胯朝向和重心，不要沿用图1的动作；不要使用图${p}的人脸、服装或背景。根据姿势变化自然调整衣物褶皱与遮挡，避免多余肢体。`,
    `${scene}只输出一张图片，不拼图、不添加对比图或姿势示意图。`,
    '用户提示词：\n',
  ].join('\n');
}

function fullPrompt(draft: PoseGenerationDraft): string {
  const slots = layoutOf(draft);
  const own = draft.settings.prompt.trim();
  const roles = slots.map(({ key }, index) => `图${index + 1}=${roleLabel(key) ?? '补充参考'}`).join('，');
  const usages = slots.map(({ usage }, index) => `图${index + 1}：${usage.trim()}`);
  // A custom layout is described by the usage texts of its slots, and the user's prompt gets a
  // line only if it isn't blank. The default text already ends with the heading for that prompt,
  // so `own` is simply appended.
  const body = draft.settings.referenceLayout
    ? [...usages, '按上述分工生成一张完整照片。', ...(own ? [`用户提示词：${own}`] : [])].join('\n')
    : poseRolePromptText(slots.map(({ key }) => key)) + own;
  return `本次参考图：${roles}。图片按上述分工使用，补充要求用于调整成片效果。\n${body}`;
}

/**
 * `poseKey` runs first and throws on a malformed entry, so no details are made for one. An entry
 * without a source is recorded as `system` with its template id.
 */
export const poseDetails = (pose: PosePoolEntry): Record<string, string> => ({
  poseGenerationPoseKey: poseKey(pose),
  poseSource: pose.source ?? 'system',
  poseTemplateName: pose.name,
  ...(pose.source === 'custom' ? { poseCustomAssetId: pose.assetId } : { poseTemplateId: pose.templateId }),
});

/** The request of one picture. The references are in the order of the layout. */
export const poseRequest = (
  businessMode: BusinessMode,
  draft: PoseGenerationDraft,
  clientRequestId: string,
  references: { urls: readonly string[]; imageRefs?: readonly { asset_id?: string }[] },
) => {
  // The prompt is derived from the draft again on each call, so the draft passed in must be the
  // one whose layout ordered the references.
  const { model, resolution, ratio } = draft.settings;
  return ordinaryImageRequest(model, {
    businessMode,
    sizeTier: resolution,
    aspectRatio: ratio,
    prompt: fullPrompt(draft),
    urls: [...references.urls],
    imageRefs: references.imageRefs && [...references.imageRefs],
    clientRequestId,
  });
};

/** The record and request of one output picture. */
export function buildPoseGenerationTask(input: PoseGenerationTaskInput) {
  const { session, businessMode, id, batchId, index, draft, garment, pose, references } = input;
  const { model, resolution, ratio, referenceLayout } = draft.settings;
  const isV2 = model === 'image_gpt_2_5';
  const urls = references.map(({ url }) => url);
  // Throws before a record exists if the URLs aren't fresh. The V2 model isn't held to this check;
  // its request carries the asset ids as well.
  if (!isV2) assertReferenceUrlsFresh(urls, surroundings.now());
  const imageRefs = isV2 ? references.map(({ assetId }) => ({ asset_id: assetId })) : undefined;
  // A background counts as custom even with the default layout. Such tasks get reference version 5
  // and a stored order of the slot keys; the rest get 3.5 for V2 and 3 otherwise.
  const isCustom = Boolean(referenceLayout || draft.background);
  // Read once so that `createdAt` and `updatedAt` are equal in a new record.
  const now = isoNow();
  return {
    id,
    storageAccountScope: accountScopeOf(session),
    businessMode,
    page: 'pose_generation',
    workspace: workspaceLabel('姿势参考生图'),
    title: `${twoDigits(index + 1)} · ${materialTitle(garment.name)} · ${pose.name || '姿势参考'}`,
    outputCount: '1',
    status: '准备中',
    progress: 0,
    operator: session.actor_user_name || '当前账号',
    outputDir: input.outputDir,
    selectedClientModel: model,
    targetOutputSize: validateOrdinaryModelSelection(model, resolution, ratio).aspectRatio,
    generationRoute: isV2 ? 'v2' : undefined,
    generationBatchId: batchId,
    generationSubmissionState: 'unconfirmed',
    resultIndex: 0,
    regenerateRequest: poseRequest(businessMode, draft, id, { urls, imageRefs }),
    details: {
      poseGenerationJobId: `${batchId}:${index}`,
      poseGenerationReferenceVersion: isCustom ? '5' : isV2 ? '3.5' : '3',
      ...(isCustom && { poseReferenceOrder: JSON.stringify(layoutOf(draft).map(({ key }) => key)) }),
      ...(draft.background && {
        poseBackgroundAssetId: draft.background.assetId,
        poseBackgroundName: draft.background.name,
      }),
      ...poseDetails(pose),
      ...(draft.model && { poseModelAssetId: draft.model.assetId, poseModelName: draft.model.name }),
      poseGarmentAssetId: garment.assetId,
      poseGarmentName: garment.name,
      poseGarmentOutputNumber: String(input.garmentOutputNumber),
      generationDraftKey: batchId,
      模型: imageModelDisplayName(model),
      比例: ratio,
      分辨率: resolution,
    },
    createdAt: now,
    updatedAt: now,
  } as const;
}
