import { gptRequestSizeForSlice, legacySliceSpec } from '../../../../contracts/legacy/collageRequests';
import { apiImageModel } from '../../../../contracts/values/imageModels';
import type { FormContext } from './sharedFields';

export interface PricedSettings {
  duration: string;
  resolution: string;
  ratio: string;
}

/** The request that the service prices for a form: all that decides the price, and none of the user's texts. */
export function formQuoteRequest(
  { page, businessMode, imageModel, videoModel }: FormContext,
  { duration, resolution, ratio }: PricedSettings,
) {
  const spec = legacySliceSpec(page, { 输出比例: ratio, 画面比例: ratio });
  const model = page === 'video' ? videoModel : apiImageModel(imageModel);
  const size = model === 'image_gpt' ? gptRequestSizeForSlice(spec, ratio) : resolution;
  return {
    model,
    business_mode: businessMode,
    workspace: page,
    output_count: 1,
    size,
    resolution: size,
    aspect_ratio: ratio,
    aspectRatio: ratio,
    ...(page === 'video' && { duration }),
    params: { slice_rows: spec.rows, slice_cols: spec.cols, tile_ratio: spec.tileRatio },
  };
}
