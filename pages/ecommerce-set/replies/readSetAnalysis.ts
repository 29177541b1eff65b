/*
 * Reads an analysis reply into one numbered prompt per image, filling gaps from the request, and
 * throws a `UserRefusal` when the reply can't be used as a whole. `itemFields` settles the
 * spellings of the field names for both the check and the snapshot. The snapshot keeps the id and
 * the items under names that the same readers look for, so a stored one passes through
 * `readSetAnalysis` again.
 */
import { imageTypesFor, type SetMode } from '../../../contracts/ecommerce-set/setModes';
import { UserRefusal } from '../../../contracts/errors/customerMessage';
import type { EcommerceSetItem } from '../../../contracts/legacy/ecommerceSetEntries';
import {
  isUsableItemPrompt,
  looksLikeTemplateLeak,
  stripRatioMentions,
} from '../../../contracts/legacy/ecommerceSetPrompts';
import { recordText, textList } from '../../../contracts/values/fieldText';
import type { PlainRecord } from '../../../contracts/values/records';
import { analysisIdOf, replyItemsOf } from './setReplies';

export interface EcommerceSetAnalysis {
  status: 'completed';
  analysis_id: string;
  items: EcommerceSetItem[];
}

interface AskedAnalysis {
  mode: SetMode;
  imageCount: number;
  /**
   * Copied into an item whose reply has no `references` array; an empty array in the reply stays
   * empty.
   */
  references: readonly string[];
  outputRatio: string;
}

export const ANALYSIS_UNCONFIRMED_MESSAGE = '分析结果暂无法确认，请重试；如仍失败请联系支持。';

const itemFields = (element: PlainRecord) => ({
  image_type: recordText(element, ['image_type', 'imageType', 'type']),
  ratio: recordText(element, ['ratio', 'aspect_ratio', 'aspectRatio']),
  references: textList(element.references),
  prompt: recordText(element, ['prompt', 'positive_prompt', 'positivePrompt']),
  negative_prompt: recordText(element, ['negative_prompt', 'negativePrompt']),
});

/** The part of a reply that is worth storing, unchecked. `readSetAnalysis` reads it like a reply. */
export const setAnalysisSnapshot = (reply: unknown) => ({
  status: 'completed',
  analysis_id: analysisIdOf(reply),
  items: replyItemsOf(reply).map((element) => ({ index: element.index, ...itemFields(element) })),
});

/**
 * A missing index is taken from the position. Any other value that isn't a safe integer, such as
 * null or "2", becomes -1, which equals no position and so makes `readSetAnalysis` refuse the
 * reply.
 */
function indexOf({ index }: PlainRecord, place: number): number {
  if (index === undefined) return place + 1;
  return Number.isSafeInteger(index) ? Number(index) : -1;
}

function parseSetAnalysisItems(reply: unknown, asked: AskedAnalysis): EcommerceSetItem[] {
  const types = imageTypesFor(asked.mode, asked.imageCount);
  // Numbers are given before unusable prompts are dropped. If the first of two is blank, the
  // second keeps index 2 and the gap shows, instead of its prompt moving to image 1.
  return replyItemsOf(reply)
    .map((element, place) => {
      const fields = itemFields(element);
      return {
        index: indexOf(element, place),
        image_type: fields.image_type || (types[place] ?? `套图 ${place + 1}`),
        ratio: fields.ratio || asked.outputRatio,
        references: Array.isArray(element.references) ? fields.references : [...asked.references],
        prompt: stripRatioMentions(fields.prompt),
        negative_prompt: fields.negative_prompt,
      };
    })
    .filter(({ prompt }) => isUsableItemPrompt(prompt));
}

/** Checks a successful reply against what was asked. Throws unless it holds one finished prompt per image. */
export function readSetAnalysis(reply: unknown, asked: AskedAnalysis): EcommerceSetAnalysis {
  // This looks at the prompts as they came, before ratios are stripped and unusable ones dropped;
  // one leak refuses the whole reply.
  if (replyItemsOf(reply).some((element) => looksLikeTemplateLeak(itemFields(element).prompt))) {
    throw new UserRefusal('分析内容不完整，请重新分析或手动填写提示词。');
  }
  const analysisId = analysisIdOf(reply);
  if (!analysisId) throw new UserRefusal(ANALYSIS_UNCONFIRMED_MESSAGE);
  const items = parseSetAnalysisItems(reply, asked);
  if (items.length === 0) throw new UserRefusal('未收到逐图提示词，请重新分析或手动填写。');
  // The order counts too: nothing is sorted, so indexes 2, 1 are refused like 1, 3.
  if (items.length !== asked.imageCount || items.some(({ index }, place) => index !== place + 1)) {
    throw new UserRefusal('模型分析异常：逐图结果数量或索引与本次套图不一致，请重新分析。');
  }
  return { status: 'completed', analysis_id: analysisId, items };
}
