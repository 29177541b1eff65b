import type { PlainRecord } from '../values/records';

/**
 * The value of a form field by a part of its name: names end with the field's label, such as
 * "param_product_ratio_输出比例". Only the first matching field counts, even when it is empty.
 */
export function paramValue(params: PlainRecord, labelPart: string, fallback = ''): string {
  const name = Object.keys(params).find((key) => key.includes(labelPart));
  const value = name === undefined ? '' : params[name];
  return (typeof value === 'string' && value.trim()) || fallback;
}

export const compactText = (text: string): string => text.replace(/\s+/g, ' ').trim();

/** On compact forms, prompt fields have a duplicate named "prompt_…_mini" with the same text. */
export const templateFieldBaseName = (name: string): string => name.replace(/^(prompt_.*)_mini$/s, '$1');

export const templateCombinedPromptField = 'prompt_主图综合提示词';
export const templateEditableNoteFields = [1, 2, 3, 4].map((number) => `方案 ${number} 补充要求`);
/** The prompt field of a main-image scheme, counted from 0. */
export const productMainSchemeField = (index: number): string => `prompt_主图方案${index + 1}提示词`;

export const isPromptField = (name: string): boolean => /^prompt_|提示词|补充要求/.test(name);

/** The prompts of a form as one text: one paragraph a field, in the order of their names. */
export function promptTextFromPromptParams(params: PlainRecord): string {
  const prompts = new Map<string, string>();
  for (const [name, value] of Object.entries(params)) {
    const text = name.startsWith('prompt_') && typeof value === 'string' ? compactText(value) : '';
    const baseName = templateFieldBaseName(name);
    if (text && (name === baseName || !prompts.has(baseName))) prompts.set(baseName, text);
  }
  return [...prompts]
    .sort(([a], [b]) => a.localeCompare(b, 'zh-Hans-CN'))
    .map(([, text]) => text)
    .join('\n\n');
}

/** Whether the user writes the prompts of the detail page, or leaves them to the service. */
export const detailPromptModeFromParams = (params: PlainRecord): 'auto' | 'manual' =>
  paramValue(params, '生成方式').includes('自由') ? 'manual' : 'auto';

/** One prompt for all main pictures, one for each, or none. */
export function productPromptModeFromParams(params: PlainRecord): 'auto' | 'combined' | 'separate' {
  const mode = paramValue(params, '提示词模式');
  if (/AI|智能/.test(mode)) return 'auto';
  return mode.includes('综合') ? 'combined' : 'separate';
}

/** The paragraphs of the prompt text; without any, the form's prompt fields. */
export function promptChunksFromValues(prompt: string, params: PlainRecord): string[] {
  const text = prompt.trim() || promptTextFromPromptParams(params);
  return text
    .split(/(?:\r?\n){2,}/)
    .map(compactText)
    .filter(Boolean);
}

const compactField = (params: PlainRecord, name: string): string =>
  typeof params[name] === 'string' ? compactText(params[name]) : '';

/** The same for main images, with each scheme's note on a line of its own. */
export function productMainPromptChunksFromValues(prompt: string, params: PlainRecord): string[] {
  const chunks = promptChunksFromValues(prompt, params);
  templateEditableNoteFields.forEach((name, index) => {
    chunks[index] = [chunks[index], compactField(params, name)].filter(Boolean).join('\n');
  });
  return chunks.filter(Boolean);
}

const COMBINED_PROMPT_FIELDS = [
  templateCombinedPromptField,
  `${templateCombinedPromptField}_mini`,
  '主图综合提示词',
  '综合提示词',
  'prompt_综合提示词',
];

export const combinedProductPrompt = (prompt: string, params: PlainRecord): string =>
  COMBINED_PROMPT_FIELDS.map((name) => compactField(params, name)).find(Boolean) ?? compactText(prompt);
