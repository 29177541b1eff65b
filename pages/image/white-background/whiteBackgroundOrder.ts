import {
  type MultiImageInput,
  modelImageRequest,
  vessa35Request,
} from '../../../contracts/legacy/imageRequests';
import type { BusinessMode } from '../../../contracts/values/businessMode';
import {
  type ImageModelId,
  imageModelAspectRatio,
  imageModelDisplayName,
} from '../../../contracts/values/imageModels';
import { fileBaseName, safeFolderName } from '../../../contracts/values/safeFilePart';
import { workspaceLabel } from '../../../contracts/values/workspaces';
import type { GenerationTask, RegenerateRequest } from '../../tasks/records/GenerationTask';
import { requestKeys } from '../../tasks/records/requestKey';
import { hasFixedSize } from './whiteBackgroundModels';
import { whiteBackgroundPrompt } from './whiteBackgroundPrompt';

/** What the user has chosen for all photos. */
export interface WhiteForm {
  readonly businessMode: BusinessMode;
  readonly model: ImageModelId;
  readonly resolution: string;
  /** What the product is, and what matters about it. */
  readonly wish: string;
}

export const firstWhiteForm: WhiteForm = {
  businessMode: 'domestic',
  model: 'image_nanoBanana2',
  resolution: '2K',
  wish: '',
};

/** One press of the button. */
export interface WhiteOrder extends WhiteForm {
  readonly photos: readonly File[];
  readonly outputDir: string;
  readonly operator: string;
  /** Shared by all photos, so their cards stay together and in order. */
  readonly orderedAt: string;
}

/** Names the pictures that this form makes of the photos. */
export const whiteKeys = (form: WhiteForm, photos: readonly File[]): string[] =>
  requestKeys((id, url) => whiteRequest(form, id, url), photos);

/** The request for one photo. */
export function whiteRequest(
  { businessMode, model, resolution, wish }: WhiteForm,
  clientRequestId: string,
  photoUrl: string,
): RegenerateRequest {
  const prompt = whiteBackgroundPrompt(wish);
  const urls = [photoUrl];
  if (hasFixedSize(model)) {
    const payload = {
      model,
      business_mode: businessMode,
      workspace: 'white_bg',
      output_count: 1,
      client_request_id: clientRequestId,
      prompt,
      urls,
      size: '2K',
      resolution: '2K',
      aspectRatio: '1:1',
    };
    return { submitMethod: 'generation', payload };
  }
  const input: MultiImageInput = {
    businessMode,
    sizeTier: resolution,
    aspectRatio: '1:1',
    outputCount: 1,
    userRequirements: prompt,
    urls,
    clientRequestId,
  };
  if (model === 'image_gpt_2_5') {
    const body = vessa35Request({ ...input, workspace: 'white_bg' });
    return { submitMethod: 'generation-v2', payload: { ...body } };
  }
  return { submitMethod: 'generation', payload: modelImageRequest(model, input) };
}

/** The initial record of one photo's request. */
export function whiteTask(order: WhiteOrder, photo: File, id: string): GenerationTask {
  const { businessMode, model, resolution, outputDir, operator, orderedAt } = order;
  const name = fileBaseName(photo.name);
  const isV2 = model === 'image_gpt_2_5';
  const size = isV2 ? ` · ${imageModelAspectRatio(model, '1:1', resolution)}` : '';
  return {
    id,
    businessMode,
    page: 'white',
    workspace: workspaceLabel('白底图'),
    title: `${name}_白底图`,
    outputCount: '1',
    status: '上传商品图',
    progress: 15,
    message: '正在上传商品图',
    operator,
    outputDir,
    selectedClientModel: model,
    targetOutputSize: resolution,
    resultIndex: 0,
    resultFiles: { baseName: `${safeFolderName(name, '白底图')}_白底图` },
    details: {
      模型: isV2 ? 'Vessa3.5' : imageModelDisplayName(model),
      比例: '1:1',
      分辨率: `${resolution}${size}`,
      pictureKey: whiteKeys(order, [photo])[0] ?? '',
    },
    createdAt: orderedAt,
    updatedAt: orderedAt,
  };
}
