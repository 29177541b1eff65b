import { UserRefusal } from '../../../contracts/errors/customerMessage';
import { safeHttpsUrl } from '../../../contracts/values/addresses';
import type { BusinessMode } from '../../../contracts/values/businessMode';
import {
  type ImageModelId,
  imageModelDisplayName,
  isOrdinaryImageModel,
  validateOrdinaryModelSelection,
} from '../../../contracts/values/imageModels';
import { workspaceLabel } from '../../../contracts/values/workspaces';
import type { AccountSession } from '../../api/AccountSession';
import { accountScopeOf, currentAccountScope } from '../../base/accountScope';
import { isoNow } from '../../base/isoNow';
import type { PendingImageRequest } from '../../tasks/generation-v2/PendingImageRequest';
import { materialTitle } from '../imageMaterials';
import { ordinaryImageRequest } from '../ordinaryImageRequest';
import { type OutfitPair, outfitPairId } from './allocateOutfitPairs';
import { outfitPrompt, pickOutfitMotionHint } from './outfitPrompt';

export const UNSUPPORTED_OUTFIT_MODEL = '请选择换装流程支持的模型';

export interface OutfitSettings {
  model: ImageModelId;
  resolution: string;
  ratio: string;
  requirements: string;
}

/** A material that has been uploaded. */
export interface OutfitReference {
  id: string;
  name: string;
  url: string;
}

export interface OutfitTaskInput {
  id: string;
  batchId: string;
  pair: OutfitPair;
  garment: OutfitReference;
  /** Counts the form's pictures of this garment, from 1. */
  garmentOutputNumber?: number;
  /** With a face, its address is that of the masked copy. */
  model: OutfitReference;
  face?: Pick<OutfitReference, 'id' | 'url'>;
  businessMode: BusinessMode;
  session: AccountSession | null;
  settings: OutfitSettings;
  motionIndex?: number;
  outputDir: string;
}

export type OutfitTask = PendingImageRequest & { generationSubmissionState: 'unconfirmed' };

interface OutfitRequestInput {
  id: string;
  businessMode: BusinessMode;
  settings: OutfitSettings;
  motionHint: string;
  garment: string;
  model: string;
  face?: string;
}

/** The request of one picture, from the addresses of its materials. */
export const outfitRequest = ({ settings, motionHint, face, garment, model, ...input }: OutfitRequestInput) =>
  ordinaryImageRequest(settings.model, {
    businessMode: input.businessMode,
    sizeTier: settings.resolution,
    aspectRatio: settings.ratio,
    prompt: outfitPrompt({ hasFace: Boolean(face), motionHint, requirements: settings.requirements }),
    urls: face ? [face, garment, model] : [model, garment],
    clientRequestId: input.id,
  });

/** The unsent record of one picture, for either runner. Nothing is stored here. */
export function buildOutfitTaskDraft(input: OutfitTaskInput): OutfitTask {
  const { id, batchId, pair, garment, model, face, businessMode, session, settings, outputDir } = input;
  const { accountScope } = currentAccountScope();
  if (!accountScope || accountScope !== accountScopeOf(session)) {
    throw new UserRefusal('账号已变化，请在当前登录账号重新准备换装任务');
  }
  if (!id.trim() || !batchId.trim()) throw new UserRefusal('换装请求和批次标识不能为空');
  if (!outputDir.trim()) throw new UserRefusal('请先选择保存目录');
  if (!pair.id.trim() || pair.garmentId !== garment.id || pair.modelId !== model.id) {
    throw new UserRefusal('配对素材已变化，请重新确认服装和模特');
  }
  outfitPairId(garment.id, model.id);
  if (!isOrdinaryImageModel(settings.model)) throw new UserRefusal(UNSUPPORTED_OUTFIT_MODEL);
  const { resolution, ratio } = settings;
  const { aspectRatio: outputSize } = validateOrdinaryModelSelection(settings.model, resolution, ratio);
  const urls = face ? [face.url, garment.url, model.url] : [model.url, garment.url];
  if (!urls.every((url) => safeHttpsUrl(url) && url === url.trim())) {
    throw new UserRefusal('换装素材地址无效，请重新上传');
  }
  const regenerateRequest = outfitRequest({
    id,
    businessMode,
    settings,
    motionHint: pickOutfitMotionHint(batchId, input.motionIndex ?? 0),
    garment: garment.url,
    model: model.url,
    face: face?.url,
  });
  const now = isoNow();
  return {
    id,
    storageAccountScope: accountScope,
    businessMode,
    page: 'outfit_batch',
    workspace: workspaceLabel('批量换装'),
    title: `${materialTitle(garment.name)} · ${materialTitle(model.name)}`,
    outputCount: '1',
    status: '准备中',
    progress: 0,
    operator: session?.actor_user_name || '当前账号',
    outputDir,
    selectedClientModel: settings.model,
    targetOutputSize: outputSize,
    ...(regenerateRequest.submitMethod === 'generation-v2' && { generationRoute: 'v2' }),
    generationBatchId: batchId,
    generationSubmissionState: 'unconfirmed',
    resultIndex: 0,
    regenerateRequest,
    details: {
      outfitPairId: pair.id,
      ...(face && { outfitFaceId: face.id }),
      outfitGarmentId: garment.id,
      outfitModelId: model.id,
      outfitGarmentName: garment.name,
      outfitGarmentOutputNumber: String(input.garmentOutputNumber ?? 1),
      outfitModelName: model.name,
      模型: imageModelDisplayName(settings.model),
      比例: ratio,
      分辨率: `${resolution} · ${outputSize}`,
    },
    createdAt: now,
    updatedAt: now,
  };
}
