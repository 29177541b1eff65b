/*
 * Builds the body that asks the service to analyse a set of images and write one prompt for each.
 * The mode and count choose the image types, and these become target items. The items enter the
 * request three times: as `target_items`, as numbered lines of the instruction, and inside the
 * analysis profile. The result is a plain record, and sending it is left to the caller.
 */
import type { EcommerceSetTargetItem } from '../legacy/ecommerceSetEntries';
import { SET_PROMPT_STRATEGY_ID, setPromptQualityRules } from '../legacy/ecommerceSetPrompts';
import type { PlainRecord } from '../values/records';
import { buildSetAnalysisRequirement } from './buildSetAnalysisRequirement';
import { imageTypesFor, type SetMode } from './setModes';
import {
  type EcommerceSetReference,
  productTokens,
  referenceAssetForm,
  referenceRoleCounts,
  serializeNotes,
} from './setReferences';

interface SetAnalysisInput {
  mode: SetMode;
  count: number;
  /**
   * One ratio for the whole set, copied to every target item.
   */
  ratio: string;
  references: readonly EcommerceSetReference[];
  notes: string;
}

/**
 * Placed in every target goal, so an item read alone still says which kind of set it belongs to.
 */
const MODE_SENTENCES: Record<SetMode, string> = {
  main_image_set:
    '当前是主图套图：每一张都必须是可独立投放的商品主图候选图，聚焦单张主图的主体展示、场景、卖点、细节或转化视角，不要写成长页面信息流。',
  detail_page_set:
    '当前是详情页套图：每一张都是移动端商详页面的一段信息切片，聚焦首屏、卖点、材质、场景、对比、包装或收尾转化，不要写成单张主图。',
};

/**
 * Joined with spaces, not line breaks, because each target item takes up one line of the
 * instruction text.
 */
const COMMON_INSTRUCTION = [
  '请为这一张图输出一段可直接交给生图模型的中文正向长提示词，不限字数，但执行细节必须完整。',
  '写明商品如何保真、摆放位置和画面占比、居中还是偏左或偏右，以及前景、中景和背景。',
  '写明构图方式、拍摄角度与机位、景别，以及焦段或透视关系。',
  '写明主光、辅光、轮廓光、阴影方向、反光和整体色彩关系。',
  '写明背景层次、道具、材质质感，以及特写细节或场景信息。',
  '详情页模块要写明标题和卖点文字区域、留白比例、阅读顺序和视觉动线；主图要写明单张图的点击吸引力和转化目标。',
  '提示词正文不得出现 1:1、4:3、3:4、4:5、9:16、16:9、画布比例、图片比例、尺寸、竖版比例或横版比例，比例只能写在 ratio 字段中。',
].join(' ');

function buildSetTargetItems({ mode, count, references, ratio }: SetAnalysisInput): EcommerceSetTargetItem[] {
  const products = productTokens(references);
  const tokens = products.length > 0 ? products : references.map(({ token }) => token);
  const referenceClause =
    tokens.length > 0
      ? `如果这一页需要引用素材，请把 ${tokens.join('、')} 插入到提示词中对应语义位置，不要把引用图单独放到说明字段。`
      : '如果这一页需要引用素材，请在提示词中用对应 @图片 标记表达。';
  return imageTypesFor(mode, count).map((imageType, place) => ({
    index: place + 1,
    image_type: imageType,
    ratio,
    references: tokens,
    target_goal: `第 ${place + 1} 张图是“${imageType}”。${MODE_SENTENCES[mode]} 请围绕当前商品和该图型单独生成最终正向提示词。`,
    prompt_instruction: `${COMMON_INSTRUCTION} ${referenceClause}`,
  }));
}

/** `buildEcommerceSetAnalyzeBody` adds the fixed fields: the prompts' owner and the output schema. */
const buildSetAnalysisProfile = (
  { mode, count, references }: SetAnalysisInput,
  targetItems: EcommerceSetTargetItem[],
): PlainRecord => ({
  profile_version: '2026-06-20',
  prompt_strategy_id: SET_PROMPT_STRATEGY_ID,
  mode,
  image_count: count,
  role_counts: referenceRoleCounts(references),
  asset_roles: references.map(({ token, role }) => ({ token, role })),
  target_items: targetItems,
  reference_behaviors: {
    product: 'subject_identity',
    reference: 'reverse_visual_effect',
    scene: 'scene_context',
    style: 'visual_style',
    model: 'model_presentation_reference',
  },
  prompt_quality_requirements: setPromptQualityRules,
});

/** Asks the service for one prompt per image. The client sends goals and rules, never a prompt template. */
export function buildSetAnalysisRequest(input: SetAnalysisInput, clientRequestId: string): PlainRecord {
  const { mode, count, references } = input;
  // The instruction quotes `plain_text` from here and not `input.notes`, so both places carry the
  // same trimmed text.
  const notes = serializeNotes(input.notes, references);
  // Built once and shared, so the list, the instruction and the profile agree on indexes, types
  // and tokens.
  const targetItems = buildSetTargetItems(input);
  return {
    client_request_id: clientRequestId,
    mode,
    image_count: count,
    language: 'zh',
    assets: references.map(referenceAssetForm),
    notes,
    analysis_requirement: buildSetAnalysisRequirement(mode, count, notes.plain_text, references, targetItems),
    target_items: targetItems,
    prompt_quality_requirements: setPromptQualityRules,
    analysis_profile: buildSetAnalysisProfile(input, targetItems),
  };
}
