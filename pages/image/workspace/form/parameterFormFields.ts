import { crossLanguageOptions, crossPlatforms } from '../../../../contracts/values/crossLanguages';
import { productRatiosForModel } from '../../../../contracts/values/imageModels';
import { videoModelHasFormatOptions } from '../../../../contracts/video/videoFormOptions';
import type { FieldTexts } from '../../../forms/formDrafts';
import type { SelectOption } from '../../../ui/selectOptions';
import { type FormField, input, select, selectedValue, textarea } from './FormField';
import {
  DETAIL_RATIOS,
  type FormContext,
  fixedVideoRatioField,
  posterRatioField,
  resolutionField,
  tileSizeField,
  VIDEO_ACTION_PLACEHOLDER,
  videoFormatFields,
} from './sharedFields';

/** These fields are named by their position in the form. */
const nameAt = (position: number, label: string) => `param_${position}_${label}`;

const listAt =
  (draft: FieldTexts) =>
  (position: number, label: string, values: readonly (string | SelectOption)[], defaultValue?: string) =>
    select(draft, nameAt(position, label), label, values, defaultValue);

const videoFields = ({ videoModel }: FormContext, draft: FieldTexts): FormField[] => [
  input('prompt_video_theme', '视频主题', '填写视频主题'),
  textarea('prompt_video_action', '动作描述', VIDEO_ACTION_PLACEHOLDER),
  ...(videoModelHasFormatOptions(videoModel)
    ? videoFormatFields(draft, [nameAt(2, '画面比例'), nameAt(3, '视频时长')], videoModel)
    : [fixedVideoRatioField]),
];

function crossBorderFields({ page, imageModel }: FormContext, draft: FieldTexts): FormField[] {
  const list = listAt(draft);
  const fields = [
    input(nameAt(0, '商品名称'), '商品名称', '填写商品名称'),
    textarea(nameAt(1, '核心卖点'), '核心卖点', '填写核心卖点；不填则由服务端根据商品名称补充方向'),
    textarea(nameAt(2, '自定义提示词'), '自定义提示词', '选择自己填写提示词时，在这里填写完整生成要求'),
    list(3, '匹配模式', ['系统智能匹配', '自己填写提示词', '读取跨境模板']),
    list(4, '目标平台', crossPlatforms),
    list(5, '目标市场', [
      '美国',
      '英国',
      '德国',
      '法国',
      '西班牙',
      '意大利',
      '日本',
      '韩国',
      '中东',
      '东南亚',
      '拉美',
    ]),
    list(6, '目标语言', crossLanguageOptions),
    list(7, '文案本地化', ['直译', '本地化改写', '营销强化', '简洁平台风', '高端品牌风'], '本地化改写'),
    list(8, '单位制', ['自动', '公制', '英制']),
    list(9, '货币', ['自动', 'USD', 'EUR', 'GBP', 'JPY', 'KRW', 'CNY']),
  ];
  if (page === 'detail') fields.push(list(10, '输出比例', DETAIL_RATIOS));
  if (page === 'poster') fields.push(posterRatioField(draft, nameAt(10, '输出比例'), imageModel));
  if (page === 'product')
    fields.push(select(draft, 'param_cross_product_ratio_输出比例', '输出比例', ['1:1', '3:4']));
  return fields;
}

function domesticRatios({ page, imageModel }: FormContext): readonly string[] {
  if (page === 'detail') return DETAIL_RATIOS;
  const hasOwnRatios = imageModel === 'image_vessa2_5' || imageModel === 'image_nanoBanana2_1';
  return page === 'product' || (page === 'poster' && hasOwnRatios)
    ? productRatiosForModel(imageModel)
    : ['1:1', '3:4', '4:5', '9:16'];
}

function domesticFields(context: FormContext, draft: FieldTexts): FormField[] {
  const list = listAt(draft);
  return [
    list(0, '背景风格', ['不指定', '白色棚拍', '生活场景']),
    list(1, '构图方式', ['居中主体', '轻微俯视', '近景展示']),
    list(2, '输出比例', domesticRatios(context)),
  ];
}

/** The fields of `ParameterFields`, in screen order. */
export function parameterFormFields(context: FormContext, draft: FieldTexts): FormField[] {
  const { page, businessMode, imageModel } = context;
  if (page === 'video') return videoFields(context, draft);
  const fields = (businessMode === 'crossBorder' ? crossBorderFields : domesticFields)(context, draft);
  if (page === 'poster')
    fields.push(resolutionField(draft, nameAt(fields.length, '分辨率'), '分辨率', imageModel));
  if (page === 'product' || page === 'detail')
    fields.push(tileSizeField(context, selectedValue(fields, '输出比例') ?? ''));
  return fields;
}
