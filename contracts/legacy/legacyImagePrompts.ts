/*
 * Settles the prompt and requirements that go out with an older image request. The page decides
 * which rule applies, and the first rule that fits returns. Where a collage is wanted but the
 * prompt does not describe one, a new text is built from the form fields; otherwise the text is
 * kept, at most with its market line stripped or a detail description ensured. `legacyImageBody`
 * decides with the same `asksForCollage` and `isBuyerShow` whether to send a count of 1, so prompt
 * and count change together.
 */
import { recordText } from '../values/fieldText';
import type { PlainRecord } from '../values/records';
import {
  buildBuyerShowMotherPrompt,
  buildProductMainMotherPrompt,
  ensureDetailMotherPrompt,
  stripProductMainMarketLine,
} from './collagePrompts';
import { paramValue } from './formFields';
import { numberField, promptOf } from './requestFields';

interface LegacyImagePrompts {
  prompt: string;
  requirements: string;
}

/** Whether the pictures are to come as one collage that the client cuts. */
export const asksForCollage = (params: PlainRecord): boolean =>
  params.client_result_flow === 'collage_then_client_slice' ||
  ['slice_rows', 'slice_cols', 'display_output_count', 'legacy_output_count'].some(
    (name) => numberField(params, name) > 1,
  );

/**
 * The workspace of the request must match exactly, while in the other fields the name may be part
 * of a longer one. Missing values turn into the text "undefined" and match nothing.
 */
export const isBuyerShow = (request: PlainRecord, params: PlainRecord): boolean =>
  request.workspace === 'buyer_show' ||
  [request.task_type, params.client_workspace, params.workspace, params.mode].some((value) =>
    String(value).includes('buyer_show'),
  );

/**
 * Recognises a prompt that already describes a sheet, such as "2x2" or "2 × 2". This keeps a
 * finished prompt from being wrapped in a second description when its body is built again.
 */
const DESCRIBES_MAIN_COLLAGE = /2\s*[×xX]\s*2|母图|四格|四张主图/;
/**
 * Wider than the pattern for main images: 四张 alone is enough here, where that one wants 四张主图.
 */
const DESCRIBES_BUYER_SHOW = /2\s*[×xX]\s*2|母图|四格|四张/;

/** The first of several form fields that holds a text. */
const firstParam = (params: PlainRecord, ...labels: string[]): string =>
  labels.map((label) => paramValue(params, label)).find(Boolean) ?? '';

/**
 * The product name is preferred to the product type, whether they come under form labels or field
 * names; the result is empty when none is filled.
 */
export const productHintOf = (params: PlainRecord): string =>
  firstParam(params, '商品名称', '商品类型', 'product_name', 'product_type');

/** The texts that the service gets. Where the page asks for a collage, they describe one. */
export function legacyImagePrompts(
  request: PlainRecord,
  params: PlainRecord,
  workspace: string,
  ratio: string,
): LegacyImagePrompts {
  const requirements = recordText(request, ['user_requirements', 'userRequirements']);
  const prompt = promptOf(request);
  const businessMode = recordText(request, ['business_mode']);
  const both = (text: string): LegacyImagePrompts => ({ prompt: text, requirements: text });
  // Empty requirements take over the prompt before the change, so both texts are filled whenever
  // the prompt is.
  const each = (change: (text: string) => string): LegacyImagePrompts => ({
    prompt: change(prompt),
    requirements: change(requirements || prompt),
  });
  if (workspace === 'product_main') {
    const isReady = !asksForCollage(params) || DESCRIBES_MAIN_COLLAGE.test(prompt);
    if (isReady) return each(stripProductMainMarketLine);
    const collage = buildProductMainMotherPrompt({
      productHint: productHintOf(params),
      sellingPoints: firstParam(params, '核心卖点', 'selling_points', 'sellingPoints'),
      outputRatio: ratio,
      businessMode,
      promptMode: firstParam(params, '提示词模式', 'product_main_prompt_mode') || 'combined',
      manualPrompts: [stripProductMainMarketLine(prompt)],
    });
    // Both texts become the collage description, so requirements written separately are not passed
    // on here.
    return both(collage);
  }
  if (workspace === 'detail') {
    // The larger of the two counts decides, and there are only two layouts: 9 or more gives 9
    // pages, anything less gives 6, also when neither field is filled.
    const shown = Math.max(
      numberField(params, 'display_output_count'),
      numberField(params, 'legacy_output_count'),
    );
    const collage = {
      productHint: productHintOf(params),
      detailCount: shown >= 9 ? 9 : 6,
      outputRatio: ratio,
    };
    return each((text) => ensureDetailMotherPrompt(text, collage));
  }
  // A buyer show that fails one of these tests goes on to the rules below, and its own prompt is
  // kept.
  if (isBuyerShow(request, params) && asksForCollage(params) && !DESCRIBES_BUYER_SHOW.test(prompt)) {
    const collage = buildBuyerShowMotherPrompt({
      productName: firstParam(params, '商品名称', 'product_name'),
      category: firstParam(params, '商品类型', 'product_type'),
      scene: firstParam(params, '图片说明', 'scene'),
      outputRatio: ratio,
      businessMode,
      userRequirements: stripProductMainMarketLine(prompt),
    });
    return both(collage);
  }
  // Pages such as `white_bg` send their texts unchanged. Here and below, empty requirements stay
  // empty and are not filled from the prompt.
  if (workspace !== 'poster' && workspace !== 'multi_image') return { prompt, requirements };
  return {
    prompt: stripProductMainMarketLine(prompt),
    requirements: stripProductMainMarketLine(requirements),
  };
}
