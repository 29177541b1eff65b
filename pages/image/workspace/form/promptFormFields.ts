import {
  detailPromptModeFromParams,
  paramValue,
  productPromptModeFromParams,
  templateCombinedPromptField,
} from '../../../../contracts/legacy/formFields';
import { crossLanguageOptions, crossPlatforms } from '../../../../contracts/values/crossLanguages';
import { productRatiosForModel } from '../../../../contracts/values/imageModels';
import type { PageKey } from '../../../../contracts/values/pages';
import { videoModelHasFormatOptions } from '../../../../contracts/video/videoFormOptions';
import { capabilityRatioOptions, capabilityResolutionOptions } from '../../../forms/capabilityOptions';
import type { FieldTexts } from '../../../forms/formDrafts';
import { clearTemplateLocksForCurrentForm } from '../../../forms/templateLocks';
import type { RunnerCapability } from '../../../tasks/generation-v2/RunnerCapability';
import {
  DETAIL_PROMPT_MODE_FIELD,
  PRODUCT_PROMPT_MODE_FIELD,
} from '../../../templates/store/templateFieldAliases';
import { plainOptions } from '../../../ui/selectOptions';
import { type FormField, input, note, type SelectField, select, textarea } from './FormField';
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

/** The resolution of Vessa 3.5 belongs to the page, not to the draft. */
export interface Gpt25Resolution {
  capability: RunnerCapability;
  resolution: string;
  disabled: boolean;
  onResolutionChange: (resolution: string) => void;
}

const prompt = (label: string, placeholder: string) => textarea(`prompt_${label}`, label, placeholder);

const schemes = (count: number, kind: string, placeholder: string) =>
  Array.from({ length: count }, (_, index) => prompt(`${kind}方案${index + 1}提示词`, placeholder));

function promptFieldsForPage(page: PageKey): FormField[] {
  if (page === 'product') return schemes(4, '主图', '填写当前方案的重点要求');
  if (page === 'detail') return schemes(9, '详情页', '填写当前详情页方案的重点要求');
  if (page === 'poster') return [prompt('单图提示词', '填写主题文案、卖点、视觉风格和氛围要求')];
  return [prompt('动作描述 / 视频提示词', VIDEO_ACTION_PLACEHOLDER)];
}

/** The automatic mode shows no prompts, so a template's prompts must not be sent unseen. */
const modeField = <Mode extends string>(
  { page, businessMode }: FormContext,
  name: string,
  label: string,
  modes: Record<Mode | 'auto', string>,
  mode: Mode | 'auto',
): SelectField => ({
  kind: 'select',
  name,
  label,
  options: plainOptions(Object.values(modes)),
  value: modes[mode],
  onChange: (value) => value === modes.auto && clearTemplateLocksForCurrentForm(page, businessMode),
});

const PRODUCT_PROMPTS = {
  separate: promptFieldsForPage('product'),
  combined: [
    textarea(
      templateCombinedPromptField,
      '主图综合提示词',
      '填写整体主图方向，系统会自动变化构图和拍摄角度，生成 4 张差异化主图。',
    ),
  ],
  auto: [
    input('param_product_ai_hint_商品名称', '商品名称', '例如：保温杯、连衣裙、护肤面霜、厨房收纳架'),
    textarea(
      'param_product_ai_selling_points_核心卖点',
      '核心卖点',
      '例如：轻薄透气、亲肤不闷、便携大容量、礼品感强；不填则由系统根据商品图提炼。',
    ),
    note(
      '系统会根据商品图、商品名称和核心卖点自动匹配主图卖点、场景、质感和差异化构图；内部提示词不展示，生成后继续裁切为 4 张主图。',
    ),
  ],
};

function productFields(context: FormContext, draft: FieldTexts): FormField[] {
  const { imageModel } = context;
  const mode = productPromptModeFromParams(draft);
  const modes = { separate: '分开控制', combined: '综合填写', auto: 'AI智能匹配' };
  const ratio = select(draft, 'param_product_ratio_输出比例', '输出比例', productRatiosForModel(imageModel));
  const tier = resolutionField(draft, 'param_product_resolution_分辨率', '母图清晰度', imageModel);
  return [
    modeField(context, PRODUCT_PROMPT_MODE_FIELD, '提示词模式', modes, mode),
    ...PRODUCT_PROMPTS[mode],
    imageModel === 'image_vessa2_5' || imageModel === 'image_nanoBanana2_1'
      ? {
          ...tier,
          note: `${tier.value} 母图 · 2×2 切为 4 张；按 1 张母图生成并切片，实际扣点以服务端确认为准。`,
        }
      : tileSizeField(context, ratio.value),
    ratio,
  ];
}

function detailSizeFields(context: FormContext, draft: FieldTexts, gpt25?: Gpt25Resolution): FormField[] {
  const ratio = select(draft, 'param_detail_ratio_输出比例', '输出比例', DETAIL_RATIOS);
  if (!gpt25) return [tileSizeField(context, ratio.value), ratio];
  const { capability, resolution } = gpt25;
  const wanted = draft[ratio.name] || paramValue(draft, '输出比例', '3:4');
  const size = capability.resolutionOptions.find(({ value }) => value === resolution)?.aspectRatioSizes[
    wanted
  ];
  return [
    {
      kind: 'select',
      name: 'param_detail_resolution_分辨率',
      label: '母图清晰度',
      options: capabilityResolutionOptions(capability, resolution),
      value: resolution,
      disabled: gpt25.disabled,
      onChange: gpt25.onResolutionChange,
      note: `${resolution} 母图 · ${size ?? '待选择有效比例'}；按母图实际像素裁切，切片不等同母图清晰度。最终消耗以服务端确认为准。`,
    },
    {
      ...ratio,
      value: wanted,
      options: capabilityRatioOptions(capability, { resolution, ratio: wanted }, '当前清晰度不可用'),
    },
  ];
}

function detailFields(context: FormContext, draft: FieldTexts, gpt25?: Gpt25Resolution): FormField[] {
  const mode = detailPromptModeFromParams(draft);
  return [
    input('param_detail_product_hint_商品名称', '商品名称 / 类型', '例如：女士针织套装、护肤面霜、收纳架'),
    modeField(
      context,
      DETAIL_PROMPT_MODE_FIELD,
      '生成方式',
      { auto: 'AI全自动匹配', manual: '自由填写提示词' },
      mode,
    ),
    ...(mode === 'manual'
      ? promptFieldsForPage('detail')
      : [
          note(
            '系统会根据商品图、模特图和场景图自动匹配详情页内容；内部提示词不展示，切换为“自由填写提示词”后可手动输入。',
          ),
        ]),
    ...detailSizeFields(context, draft, gpt25),
  ];
}

const posterFields = ({ imageModel }: FormContext, draft: FieldTexts): FormField[] => [
  ...promptFieldsForPage('poster'),
  posterRatioField(draft, 'param_poster_ratio_输出比例', imageModel),
  resolutionField(draft, 'param_poster_resolution_分辨率', '分辨率', imageModel),
];

const videoFields = ({ videoModel }: FormContext, draft: FieldTexts): FormField[] => [
  ...promptFieldsForPage('video'),
  ...(videoModelHasFormatOptions(videoModel)
    ? videoFormatFields(draft, ['param_video_ratio_画面比例', 'param_video_duration_视频时长'], videoModel)
    : [
        fixedVideoRatioField,
        {
          kind: 'fixed',
          label: '视频时长',
          value: '默认 8 秒',
          note: '当前视频模型不支持指定时长。',
        } as const,
      ]),
];

const buyerShowFields = (_: FormContext, draft: FieldTexts): FormField[] => [
  input('param_buyer_product_name_商品名称', '商品名称', '可选，例如：针织连衣裙、护肤面霜、保温杯'),
  input('param_buyer_product_type_商品类型', '商品类型', '可选，例如：服装、美妆、家居、数码'),
  textarea(
    'param_buyer_description_图片说明',
    '图片说明',
    '可选，例如：想突出上身效果、日常通勤、户外随手拍、桌面开箱',
  ),
  select(draft, 'param_buyer_ratio_输出比例', '输出比例', ['1:1', '3:4', '9:16']),
  note(
    '系统会参考买家秀参考图的姿势、场景、构图和光线，再把商品图中的商品自然融入真人生活场景；生成结果会整理为 4 张买家秀方案。',
  ),
];

const crossBorderFields = (draft: FieldTexts): FormField[] => [
  select(draft, 'param_cross_platform_目标平台', '目标平台', crossPlatforms),
  select(draft, 'param_cross_language_目标语言', '目标语言', crossLanguageOptions),
  input('param_cross_custom_language_自定义语言', '自定义语言', '可选，例：Arabic、泰语、葡萄牙语'),
];

const FIELDS_BY_MODE = {
  product: productFields,
  detail: detailFields,
  poster: posterFields,
  video: videoFields,
  buyer_show: buyerShowFields,
};

/** The fields of `PromptFieldsPanel`, in screen order. */
export const promptFormFields = (
  context: FormContext,
  draft: FieldTexts,
  gpt25?: Gpt25Resolution,
): FormField[] => [
  ...(context.businessMode === 'crossBorder' && context.page !== 'buyer_show'
    ? crossBorderFields(draft)
    : []),
  ...FIELDS_BY_MODE[context.page](context, draft, gpt25),
];
