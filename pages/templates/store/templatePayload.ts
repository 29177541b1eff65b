import {
  compactText,
  isPromptField,
  productMainSchemeField,
  templateCombinedPromptField,
  templateEditableNoteFields,
  templateFieldBaseName,
} from '../../../contracts/legacy/formFields';
import { recordText } from '../../../contracts/values/fieldText';
import { asPlainObject } from '../../../contracts/values/records';
import type { FieldTexts } from '../../forms/formDrafts';

/** Keeps the text values only, with names and values trimmed and not empty. */
export const normalizeTemplatePayload = (value: unknown): FieldTexts =>
  Object.fromEntries(
    Object.entries(asPlainObject(value))
      .map(([name, text]) => [name.trim(), typeof text === 'string' ? text.trim() : ''])
      .filter(([name, text]) => name && text),
  );

export const templatePayloadHasContent = (payload: FieldTexts): boolean =>
  Object.values(payload).some((value) => value.trim());

export const templatePayloadHasPromptContent = (payload: FieldTexts): boolean =>
  Object.entries(payload).some(([name, value]) => isPromptField(name) && value.trim());

export interface TemplatePrompt {
  name: string;
  value: string;
}

const collator = new Intl.Collator('zh-Hans-CN');

/** "…_提示词模式" is a choice. It can be saved as a template, but there is nothing in it to read. */
const isReadablePrompt = (name: string): boolean => isPromptField(name) && !name.endsWith('提示词模式');

/** The prompts of a template by field name. A field and its `_mini` alias count once, and so do the names of a note. */
export function templatePromptDetails({ payload }: { payload: FieldTexts }): TemplatePrompt[] {
  const byBaseName = new Map<string, TemplatePrompt>();
  const copies = templateEditableNoteFields.flatMap((name, index) =>
    payload[name] ? productMainSchemeField(index) : [],
  );
  for (const [name, text] of Object.entries(payload)) {
    if (copies.includes(templateFieldBaseName(name))) continue;
    const value = compactText(text);
    const baseName = templateFieldBaseName(name);
    if (value && isReadablePrompt(name) && (name === baseName || !byBaseName.has(baseName)))
      byBaseName.set(baseName, { name, value });
  }
  return [...byBaseName].sort(([a], [b]) => collator.compare(a, b)).map(([, prompt]) => prompt);
}

export function templatePromptSummary(template: { payload: FieldTexts }, limit = 96): string {
  const text = templatePromptDetails(template)
    .map(({ value }) => value)
    .join(' / ');
  return text.length > limit ? `${text.slice(0, limit)}...` : text;
}

/** Internal field names are never shown. */
export function promptFieldLabel(name: string): string {
  const label = name.replace(/^prompt_|_mini$/g, '').trim();
  if (/^\d+$/.test(label)) return `提示词 ${label}`;
  return /^[\p{Script=Han}\d\s（）()、，,.！!：:]+$/u.test(label) ? label : '提示词';
}

export const editableTemplateNotes = (payload: FieldTexts): string[] =>
  templateEditableNoteFields.map((name, index) => recordText(payload, [name, productMainSchemeField(index)]));

export const editableTemplateCombinedPrompt = (payload: FieldTexts): string =>
  recordText(payload, [templateCombinedPromptField]);

/** Writes each note under both of its names. A blank text removes the field. */
export function mergeEditableTemplateNotes(
  payload: FieldTexts,
  notes: readonly string[],
  combinedPrompt = '',
): FieldTexts {
  const merged = { ...payload, [templateCombinedPromptField]: combinedPrompt } as FieldTexts;
  templateEditableNoteFields.forEach((name, index) => {
    merged[name] = notes[index] ?? '';
    merged[productMainSchemeField(index)] = notes[index] ?? '';
  });
  return normalizeTemplatePayload(merged);
}
