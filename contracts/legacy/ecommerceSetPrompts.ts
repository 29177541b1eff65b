// The service writes the prompts of an image set. These rules say what they must hold, and page and request use
// the same ones to tell a finished prompt from a leftover template.

export const SET_PROMPT_STRATEGY_ID = 'ecommerce_set_product_reference_reverse_v1';

/** Sent with every analysis. */
export const setPromptQualityRules = {
  ratio_rule:
    '比例只能写在 ratio 字段中，提示词正文不得出现 1:1、4:3、3:4、4:5、9:16、16:9，也不得描述画布比例。',
  no_length_limit: true,
  prompt_length_policy: 'no_fixed_limit',
  forbidden_in_prompt: [
    ...['1:1', '4:3', '3:4', '4:5', '9:16', '16:9'],
    ...['画布比例', '图片比例', '输出比例', '尺寸', '竖版比例', '横版比例'],
  ],
  required_visual_details: [
    ...['主体摆放', '画面构图', '拍摄角度/机位', '景别', '焦段/透视', '主体占比', '前景/中景/背景'],
    ...['主光/辅光/轮廓光', '阴影方向', '背景层次', '道具关系', '材质质感', '色彩关系'],
    ...['文字区域', '留白比例', '视觉动线'],
  ],
  required_prompt_sections: [
    ...['商品主体保真', '构图与机位', '光线与色彩', '场景/道具/背景', '材质和细节表现'],
    ...['文字版式与留白', '电商转化目标'],
  ],
  detail_rule:
    '提示词不限长度，但不能只有形容词或短语；必须写明商品摆放的位置、商品占画面的大小、拍摄角度、光线、背景和道具的布置、文字留白的位置，以及观看者的视线走向。',
  reject_if_missing: ['构图', '光线', '机位', '主体占比', '文字区域', '材质', '背景层次'],
};

/** The digits around it are checked, so that a model built at "1:12" keeps its scale. */
const RATIO_MENTION_PATTERN = String.raw`(?<!\d)(?:1\s*[:：]\s*1|4\s*[:：]\s*[35]|3\s*[:：]\s*4|9\s*[:：]\s*16|16\s*[:：]\s*9)(?!\d)`;

const LEADING_RATIO = new RegExp(
  String.raw`^\s*${RATIO_MENTION_PATTERN}\s*(?:竖版|横版|方图|画幅|画布|比例|移动端|主图|详情页|海报|图片)?[，,、；;：:\s-]*`,
);
const NAMED_RATIO = new RegExp(
  String.raw`(?:画布比例|图片比例|输出比例|比例|尺寸|画幅)\s*[:：为是]?\s*${RATIO_MENTION_PATTERN}[，,、；;。]?`,
  'g',
);
const RATIO_OF_PICTURE = new RegExp(
  String.raw`(?:按|以|采用|使用)?\s*${RATIO_MENTION_PATTERN}\s*(?:比例|画布|画幅|竖版|横版|构图|尺寸)[，,、；;。]?`,
  'g',
);

/** Image models write a ratio that they read in the prompt into the picture; it has a field of its own. */
export const stripRatioMentions = (prompt: string): string =>
  prompt
    .replace(LEADING_RATIO, '')
    .replace(NAMED_RATIO, '')
    .replace(RATIO_OF_PICTURE, '')
    .replace(/^[，,、；;。:\s-]+/, '')
    .replace(/\s{2,}/g, ' ')
    .trim();

/** Whether the text is an instruction for writing a prompt instead of a prompt. */
export const looksLikeTemplateLeak = (text: string): boolean =>
  /Asset\s+type\s*[:：]|画布尺寸\s*[:：]|移动端详情页套图中的/i.test(text);

export function isUsableItemPrompt(prompt: string): boolean {
  const text = stripRatioMentions(prompt);
  return text !== '' && !looksLikeTemplateLeak(text);
}
