/*
 * Writes the Chinese instruction for a set analysis, one statement per line. General rules open
 * the text, followed by the mode, count, notes and reference roles of this request, a numbered
 * line per target item, and rules for the pictures and the reply. Rules for main images and for
 * detail pages both appear whatever the mode; the mode itself changes only its label and its
 * paragraph.
 */
import type { EcommerceSetTargetItem } from '../legacy/ecommerceSetEntries';
import { imageSetModeLabel, type SetMode } from './setModes';
import { type EcommerceSetReference, SET_REFERENCE_ROLES } from './setReferences';

/**
 * Each paragraph says what its mode should produce and also rules out the other mode's layout. A
 * mode added to `SetMode` needs a paragraph here, or the `Record` type fails to compile.
 */
const MODE_PARAGRAPHS: Record<SetMode, string> = {
  main_image_set:
    '请按主图逻辑生成：每一张都是可用于商品列表、首图、付费投放和商品卡的候选主图，重点是突出商品、吸引点击、单张画面完整并促成转化；不要生成详情页长图或详情页切片。',
  detail_page_set:
    '请按详情页逻辑生成：图文结合，每一张都是移动端详情页中逐屏阅读的一个信息模块，需要写明版式结构、商品摆放、背景与道具、光线与色调、文字区域和阅读顺序，整套覆盖卖点、材质细节、使用场景、对比和收尾转化；不要生成商品列表主图或单张封面。',
};

/**
 * Puts one target on a single line, such as "2. 图型：细节图 / 材质；独立 ratio 字段：4:5…". The ratio carries a
 * remark that it belongs in its field, since the same instruction bans ratios from the prompt
 * text. An empty token list joins to an empty string, which `||` turns into 无.
 */
const targetLine = (item: EcommerceSetTargetItem): string =>
  [
    `${item.index}. 图型：${item.image_type}`,
    `独立 ratio 字段：${item.ratio}（只用于结构化字段，不要写进 prompt 正文）`,
    `可用引用图：${item.references.join('、') || '无'}`,
    `本页任务：${item.target_goal}`,
    `引用要求：${item.prompt_instruction}`,
  ].join('；');

/** The instruction for the service's language model. Its last three lines are what the client checks in a reply. */
export function buildSetAnalysisRequirement(
  mode: SetMode,
  count: number,
  notesText: string,
  references: readonly EcommerceSetReference[],
  targetItems: readonly EcommerceSetTargetItem[],
): string {
  const roles = references.map(({ token, role }) => `${token}：${SET_REFERENCE_ROLES[role]}`);
  // `count` is only quoted here, while the numbered lines come from `targetItems`. The caller must
  // pass as many items as it counts, because the reply is asked for exactly `count` entries.
  return [
    '请根据已上传的商品图、参考图和用户需求，现在写出一套可直接用于电商生图的逐图中文正向提示词。',
    '每条提示词都必须是交给生图模型的成品画面提示词：不能只描述商品外观，也不能写成策略说明、分析步骤或模板字段。',
    '整套图片保持统一的视觉风格（色调、光线、材质、品牌气质、背景层次、版式秩序），同时每一张按自己的图型承担不同的信息任务，构图不得重复。',
    `本次套图模式：${imageSetModeLabel(mode)}。`,
    MODE_PARAGRAPHS[mode],
    '主图套图和详情页套图是两项完全不同的任务，不得共用提示词、构图描述或文案策略。',
    '主图提示词只服务于一张主图，详情页提示词只服务于一屏模块；两者不得互相套用，也不得只替换图型名称。',
    `本次张数结构：${count} 张。可以参考 4/6/9/12 张等常见拆分方式作为分析目标，但它们不是提示词模板。`,
    `用户补充需求：${notesText.trim() || '用户未填写补充说明，请只根据当前商品图片和素材角色进行分析。'}`,
    `本次素材角色：${roles.join('；') || '未上传素材'}`,
    '比例只能写在 ratio 字段中；提示词正文不得出现 1:1、4:3、3:4、4:5、9:16、16:9，也不得出现竖版、横版、画布比例、图片比例、尺寸等字样，正文只描述要画出的内容。',
    '下面每一项都是独立的页面目标，必须逐项分析商品、参考图和图型，不得用同一段通用提示词套用所有条目。',
    ...targetItems.map(targetLine),
    '商品图是画面主体：每一张都必须保持商品的品类、外观、颜色、材质、包装比例和核心结构，不得改款、换色、变形或改动包装。',
    '对参考图、场景参考、风格参考和模特参考，请先反推其中的构图、光线、色调、背景质感、镜头语言、道具和氛围，再改写成适合当前商品的画面。',
    '每条提示词都要达到专业执行的细致程度，至少写明：主体摆放、构图、拍摄角度与机位、景别、焦段或透视、主光、辅光与轮廓光、阴影方向、背景层次、道具、材质质感、配色、清晰度、版式留白和电商阅读动线。',
    '提示词不限长度，但不得为了简短而省略核心执行细节：构图、光线、机位、景别、焦段、主体占比、前景/中景/背景、阴影方向、材质、色彩关系、文字区域、留白比例和视觉动线。',
    '禁止只写高级、干净、质感、真实、好看这类空泛的词；如果使用，必须同时给出具体的布光、构图、材质表现、色彩关系、镜头角度和执行方式。',
    '主图套图围绕主视觉、白底或干净主体、卖点、细节、场景、人群痛点、SKU 或套装以及转化来组织，每一张都能单独使用。',
    '详情页套图围绕首屏、卖点、成分或结构、材质细节、使用场景、对比与痛点、到手包装以及收尾转化来组织，每一张都是一个信息模块。',
    '主图提示词要像一张主图摄影或广告视觉的拍摄方案：写明商品的大小和位置、前景与背景、点击吸引力、卖点如何可视化、光线，以及在平台上是否容易辨认。',
    '详情页提示词要像一屏移动端页面的设计方案：写明版式分区、图文层级、为标题和卖点文案预留的区域、商品与信息模块的关系、自上而下的阅读顺序，以及特写或场景的处理方式。',
    '详情页提示词画出的必须像真实的详情页一屏，具备信息层级、视觉焦点、文案空间、商品与辅助元素、手机阅读顺序和转化目标，而不是普通的商品摄影。',
    '主图提示词画出的必须像真实的主图候选：突出商品和一个明确的卖点，画面干净、可信、吸引点击，而不是信息长图。',
    '返回 items 数量必须等于本次张数，每项包含 index、image_type、ratio、references、prompt。每个 prompt 只写这一张图最终的中文正向提示词，不要包含解释、标题、比例、尺寸、模板字段或负面内容。',
    '需要引用素材的图片，必须把 @图片1、@图片2 等标记写进提示词正文中对应的位置，例如：“以 @图片1 为主体，置于清晨窗边的原木桌面上”；只列在 references 中是不够的。',
    '不得返回模板占位内容或模板说明，例如“Asset type”“画布尺寸”“移动端详情页套图中的”“通用占位说明”“历史商品提示词”“负面词模板”。',
  ].join('\n');
}
