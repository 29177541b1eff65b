import { estimatedOutputSizeForPage } from '../../../../contracts/legacy/collageRequests';
import type { BusinessMode } from '../../../../contracts/values/businessMode';
import { imageModelResolutionOptions } from '../../../../contracts/values/imageModels';
import {
  defaultVideoDuration,
  videoDurationOptionsForModel,
  videoRatioOptionsForModel,
} from '../../../../contracts/video/videoFormOptions';
import type { FieldTexts } from '../../../forms/formDrafts';
import type { GenerationMode } from '../GenerationOrder';
import { DEFAULT_RESOLUTIONS, posterRatios } from '../modelChoice';
import { type FormField, type SelectField, select } from './FormField';

/** What decides the fields of a form, beside its draft. */
export interface FormContext {
  page: GenerationMode;
  businessMode: BusinessMode;
  imageModel: string;
  videoModel: string;
}

export const DETAIL_RATIOS = ['3:4', '9:16'];
export const VIDEO_ACTION_PLACEHOLDER = '填写动作、镜头、节奏和商品展示方式';

export const resolutionField = (draft: FieldTexts, name: string, label: string, model: string): SelectField =>
  select(draft, name, label, imageModelResolutionOptions(model), DEFAULT_RESOLUTIONS[model] ?? '4K');

export const posterRatioField = (draft: FieldTexts, name: string, model: string): SelectField =>
  select(draft, name, '输出比例', posterRatios(model), model === 'image_nanoBanana2' ? '4:5' : '9:16');

export const tileSizeField = ({ page, imageModel }: FormContext, ratio: string): FormField => ({
  kind: 'fixed',
  label: '分辨率',
  value: estimatedOutputSizeForPage(page, ratio, imageModel),
  note: '按最终单张预览估算，实际以服务端和本地处理结果为准。',
});

export const videoFormatFields = (
  draft: FieldTexts,
  [ratioName, durationName]: [string, string],
  model: string,
) => [
  select(draft, ratioName, '画面比例', videoRatioOptionsForModel(model), '9:16'),
  select(draft, durationName, '视频时长', videoDurationOptionsForModel(model), defaultVideoDuration(model)),
];

export const fixedVideoRatioField: FormField = {
  kind: 'fixed',
  label: '画面比例',
  value: '按照上传图片比例匹配',
  note: '当前视频模型会跟随上传参考图比例。',
};
