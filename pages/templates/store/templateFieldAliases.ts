import {
  productMainSchemeField,
  templateCombinedPromptField,
  templateEditableNoteFields,
  templateFieldBaseName,
} from '../../../contracts/legacy/formFields';
import { recordText } from '../../../contracts/values/fieldText';
import type { PageKey } from '../../../contracts/values/pages';
import type { FieldTexts } from '../../forms/formDrafts';

/** Forms have named the same prompt in three ways: plain, with `prompt_` in front, and with `_mini` behind that. */

export const PRODUCT_PROMPT_MODE_FIELD = 'param_product_prompt_mode_提示词模式';
export const DETAIL_PROMPT_MODE_FIELD = 'param_detail_mode_生成方式';

const DETAIL_SCHEMES = Array.from({ length: 9 }, (_, index) => `详情页方案${index + 1}提示词`);

const promptNames = (label: string) => [`prompt_${label}`, `prompt_${label}_mini`];
const isPlainPromptName = (name: string) => !name.startsWith('prompt_') && /提示词|补充要求/.test(name);

function fillIfBlank(fields: FieldTexts, name: string, value: string): void {
  if (value.trim() && !fields[name]?.trim()) fields[name] = value.trim();
}

/** Copies the first filled source to all targets, and reports whether there was one. */
function copyFirst(fields: FieldTexts, sources: string[], targets: string[]): boolean {
  const value = recordText(fields, sources);
  if (value) for (const name of targets) fields[name] = value;
  return value !== '';
}

function nameForProductPage(fields: FieldTexts): void {
  const hasCombined = copyFirst(
    fields,
    [...promptNames('主图综合提示词'), '主图综合提示词', '综合提示词', 'prompt_综合提示词'],
    [templateCombinedPromptField],
  );
  const found = templateEditableNoteFields.map((note, index) => {
    const scheme = productMainSchemeField(index);
    return copyFirst(fields, [note, ...promptNames(note), scheme, `${scheme}_mini`], [note, scheme]);
  });
  if (hasCombined) fields[PRODUCT_PROMPT_MODE_FIELD] = '综合填写';
  else if (found.includes(true)) fillIfBlank(fields, PRODUCT_PROMPT_MODE_FIELD, '分开控制');
}

function nameForDetailPage(fields: FieldTexts): void {
  const found = DETAIL_SCHEMES.map((label) =>
    copyFirst(fields, [label, ...promptNames(label)], [label, `prompt_${label}`]),
  );
  if (found.includes(true)) fillIfBlank(fields, DETAIL_PROMPT_MODE_FIELD, '自由填写提示词');
}

/** Adds the names that this page's form uses, and the prompt mode that shows these fields. */
export function normalizeTemplatePayloadForForm(page: PageKey, payload: FieldTexts): FieldTexts {
  const fields = { ...payload };
  for (const [name, value] of Object.entries(payload))
    fillIfBlank(fields, templateFieldBaseName(name), value);

  const hasPrompt = Object.entries(fields).some(
    ([name, value]) => name.startsWith('prompt_') && value.trim(),
  );
  const genericField = page === 'product' ? templateCombinedPromptField : 'prompt_模板提示词';
  if (!hasPrompt) copyFirst(fields, ['prompt', 'user_requirements', 'userRequirements'], [genericField]);

  if (page === 'product') nameForProductPage(fields);
  if (page === 'detail') nameForDetailPage(fields);

  for (const [name, value] of Object.entries(payload)) {
    if (value.trim() && isPlainPromptName(name) && !/^(?:param|template)_/.test(name))
      fields[`prompt_${name}`] = value;
  }
  return fields;
}

/** Every prompt under all of its names, so that it reaches whichever field a form has. */
export function templatePayloadWithFieldAliases(page: PageKey, payload: FieldTexts): FieldTexts {
  const fields = normalizeTemplatePayloadForForm(page, payload);
  for (const [name, value] of Object.entries(fields)) {
    const baseName = templateFieldBaseName(name);
    // "param_…_提示词模式" is a setting. As a `prompt_` field its value would be sent as a prompt.
    if (isPlainPromptName(name) && !name.startsWith('param_'))
      for (const alias of promptNames(name)) fillIfBlank(fields, alias, value);
    if (baseName.startsWith('prompt_')) fillIfBlank(fields, `${baseName}_mini`, value);
  }
  return fields;
}
