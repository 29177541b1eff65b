/*
 * Turns the loosely typed record of a page into the request bodies that analyse or generate an
 * image set. The list normalizers drop what they cannot use, so the builders then compare lengths
 * and indexes with the picture count, and a lost item becomes a refusal instead of a smaller set.
 * Assets are normalized first, because mentions and asset roles count only if their mark belongs
 * to an asset that was kept. Both bodies pass last through the forbidden-field filter, which lets
 * a `token` through only as an image mark.
 */
import { UserRefusal } from '../errors/customerMessage';
import { contentFieldText, recordText, textList } from '../values/fieldText';
import { asArray, asPlainObject, type PlainRecord, record, recordsIn } from '../values/records';
import {
  assertEcommerceItemIndexes,
  type EcommerceSetAsset,
  normalizeEcommerceSetAssets,
  normalizeEcommerceSetItems,
  normalizeEcommerceSetMentions,
  normalizeEcommerceSetTargetItems,
} from './ecommerceSetEntries';
import { SET_PROMPT_STRATEGY_ID, setPromptQualityRules, stripRatioMentions } from './ecommerceSetPrompts';
import { filledFields } from './filledFields';
import { stripForbiddenFieldsKeepingImageTokens } from './forbiddenFields';

// An image set is first analysed, which gives a prompt for each picture, and then generated. Both requests name
// the uploaded pictures by the marks "@图片1" to "@图片9" that also stand in the user's notes.

export const isEcommerceSetCount = (value: unknown): value is number =>
  typeof value === 'number' && Number.isInteger(value) && value >= 1 && value <= 12;

/**
 * Nothing is converted: the string "4" is refused just like 0, 13 or 2.5.
 */
export function requireEcommerceSetCount(value: unknown): number {
  if (!isEcommerceSetCount(value)) throw new UserRefusal('套图数量必须为 1–12 的整数');
  return value;
}

/**
 * Kind "analysis" with id 7 gives "/client/ecommerce-set/analysis/tasks/7", and other kinds give
 * "/client/ecommerce-set/tasks/7". Encoding keeps an id that contains a slash within one path
 * segment.
 */
export const ecommerceSetTaskPath = (kind: string, id: unknown): string =>
  `/client/ecommerce-set/${kind === 'analysis' ? 'analysis/' : ''}tasks/${encodeURIComponent(String(id))}`;

export function buildEcommerceSetAnalyzeBody(request: PlainRecord): PlainRecord {
  const count = requireEcommerceSetCount(request.image_count);
  const assets = normalizeEcommerceSetAssets(request.assets);
  const notes = asPlainObject(request.notes);
  const profile = normalizeEcommerceAnalysisProfile(request.analysis_profile, assets);
  // The request's own list wins over the profile's. An empty array is truthy, so it also wins, and
  // the index check below then refuses it.
  const targetItems = normalizeEcommerceSetTargetItems(request.target_items || profile?.target_items);
  // Both counts end up in the same body, so a profile made for 4 pictures cannot go with a choice
  // of 3.
  if (profile && profile.image_count !== count) throw new UserRefusal('套图分析配置数量与所选数量不一致');
  // Target items are optional, so their indexes are checked only when a list was given. The
  // normalized profile leaves out an empty list, which therefore counts as not given.
  if (request.target_items !== undefined || profile?.target_items)
    assertEcommerceItemIndexes(targetItems, count);
  // Missing target items and a missing profile are left out of the body instead of being sent as
  // an empty list or null.
  return stripForbiddenFieldsKeepingImageTokens({
    client_request_id: request.client_request_id,
    mode: request.mode,
    image_count: count,
    language: request.language || 'zh',
    assets,
    notes: {
      plain_text: contentFieldText(notes.plain_text),
      mentions: normalizeEcommerceSetMentions(notes.mentions, assets),
    },
    analysis_requirement: contentFieldText(request.analysis_requirement),
    ...filledFields({ target_items: targetItems }),
    prompt_quality_requirements: normalizePromptQualityRequirements(
      request.prompt_quality_requirements || profile?.prompt_quality_requirements,
    ),
    ...filledFields({ analysis_profile: profile }),
  });
}

/**
 * In manual mode the page supplies the count and the pictures. Otherwise both belong to an earlier
 * analysis, so only its id is sent and the count is the number of items given.
 */
export function buildEcommerceSetGenerateBody(request: PlainRecord): PlainRecord {
  const isManual = request.input_mode === 'manual';
  const assets = isManual ? normalizeEcommerceSetAssets(request.assets) : [];
  const given = asArray(request.items);
  // The count is taken before the items are normalized. With 4 items given and one lacking a
  // ratio, 3 remain, and the index check refuses the request.
  const count = requireEcommerceSetCount(isManual ? request.image_count : given.length);
  // What the user typed is sent as typed; the prompts of an analysis lose their mentions of a ratio.
  const items = normalizeEcommerceSetItems(given, isManual ? (prompt) => prompt : stripRatioMentions);
  assertEcommerceItemIndexes(items, count);
  // A missing or null version counts as 2. The comparison is strict, so the string "2" is refused.
  if ((request.item_contract_version ?? 2) !== 2) throw new UserRefusal('套图逐图合同版本不受支持');
  // The normalizer drops pictures without an uploaded id or web address. A shorter list therefore
  // means that the set would be made without a picture the user chose.
  if (isManual && assets.length < asArray(request.assets).length) {
    throw new UserRefusal('参考图片尚未上传完成，请稍后再生成');
  }
  // The version is sent only if the page gave one; the 2 assumed by the check above is not added.
  return stripForbiddenFieldsKeepingImageTokens({
    mode: request.mode,
    ...(isManual
      ? { input_mode: 'manual', image_count: count, assets }
      : { analysis_id: request.analysis_id }),
    ...filledFields({ item_contract_version: request.item_contract_version }),
    model_id: recordText(request, [
      ...['model_id', 'model', 'client_model', 'selected_model', 'selected_client_model'],
    ]),
    ratio: request.ratio,
    resolution: request.resolution,
    format: request.format,
    items,
    client_request_id: request.client_request_id,
  });
}

/**
 * Merges the given rules with the defaults field by field, so a page may replace one rule and keep
 * the rest.
 */
function normalizePromptQualityRequirements(value: unknown): typeof setPromptQualityRules {
  const given = asPlainObject(value);
  const rules = setPromptQualityRules;
  // An empty list falls back to the default, so a page can replace a list but not clear it.
  const stringListOr = (name: string, defaults: string[]) => {
    const list = textList(given[name]);
    return list.length > 0 ? list : defaults;
  };
  // The two length fields are taken from the defaults alone, whatever was given.
  return {
    ratio_rule: contentFieldText(given.ratio_rule || rules.ratio_rule),
    no_length_limit: rules.no_length_limit,
    prompt_length_policy: rules.prompt_length_policy,
    forbidden_in_prompt: stringListOr('forbidden_in_prompt', rules.forbidden_in_prompt),
    required_visual_details: stringListOr('required_visual_details', rules.required_visual_details),
    required_prompt_sections: stringListOr('required_prompt_sections', rules.required_prompt_sections),
    detail_rule: contentFieldText(given.detail_rule || rules.detail_rule),
    reject_if_missing: stringListOr('reject_if_missing', rules.reject_if_missing),
  };
}

/** The required reply format. The client always sets it, whatever the page passes. */
const OUTPUT_SCHEMA = {
  item_fields: ['image_type', 'ratio', 'references', 'prompt', 'negative_prompt'],
  prompt_source: 'server_llm',
  client_prompt_editing: true,
  negative_prompt_visible: false,
  required_result_fields: ['items[].image_type', 'items[].ratio', 'items[].references', 'items[].prompt'],
};

/**
 * Without a profile the result is null, which the caller reads through `profile?.`. Most faulty
 * parts are dropped or replaced by a default, but an invalid `image_count` throws.
 */
function normalizeEcommerceAnalysisProfile(value: unknown, assets: EcommerceSetAsset[]) {
  const profile = record(value);
  if (!profile) return null;
  // Reads a map from role to value, with `read` cleaning each value. For `role_counts`, 2.6
  // becomes 3, while -1 and "x" become 0.
  const entriesOf = <Value>(name: string, read: (value: unknown) => Value) =>
    Object.entries(asPlainObject(profile[name])).map(([role, entry]): [string, Value] => [role, read(entry)]);
  // A role for a picture that was dropped from the assets would point at nothing, so such entries
  // are filtered out below.
  const tokens = new Set(assets.map(({ token }) => token));
  // Any mode other than "main_image_set" becomes "detail_page_set".
  return {
    profile_version: recordText(profile, ['profile_version'], '1'),
    prompt_strategy_id: recordText(profile, ['prompt_strategy_id'], SET_PROMPT_STRATEGY_ID),
    prompt_owner: 'server',
    ai_prompt_generation_required: true,
    client_prompt_template_allowed: false,
    mode: profile.mode === 'main_image_set' ? 'main_image_set' : 'detail_page_set',
    image_count: requireEcommerceSetCount(profile.image_count),
    role_counts: Object.fromEntries(
      entriesOf('role_counts', (number) => Math.max(0, Math.round(Number(number)) || 0)),
    ),
    asset_roles: recordsIn(profile.asset_roles)
      .map((entry) => ({ token: recordText(entry, ['token']), role: recordText(entry, ['role']) }))
      .filter(({ token, role }) => tokens.has(token) && role),
    ...filledFields({ target_items: normalizeEcommerceSetTargetItems(profile.target_items) }),
    reference_behaviors: Object.fromEntries(
      entriesOf('reference_behaviors', contentFieldText).filter(([, behavior]) => behavior),
    ),
    prompt_quality_requirements: normalizePromptQualityRequirements(profile.prompt_quality_requirements),
    output_schema: OUTPUT_SCHEMA,
  };
}
