import { templateFieldBaseName } from '../../contracts/legacy/formFields';
import type { BusinessMode } from '../../contracts/values/businessMode';
import type { PageKey } from '../../contracts/values/pages';
import { asPlainObject, type PlainRecord, record } from '../../contracts/values/records';
import { scopedStorageKey } from '../base/accountScope';
import { readStoredJson } from '../base/readStoredJson';
import { surroundings } from '../base/surroundings';
import { isWritten } from '../base/writeIfRoom';

/**
 * What the user has typed into the forms of the pages, for as long as the window lives. Each account has its own.
 * Fields are named "param_…" or "prompt_…" with their Chinese label at the end, by which other code finds them.
 */

export type FieldTexts = Record<string, string>;

export interface FormDraft {
  params: FieldTexts;
  /** Values of an applied template, which override the fields' own. */
  locked: FieldTexts;
}

export interface FormValues extends FormDraft {
  /** All prompts of the form, one paragraph each. */
  prompt: string;
}

const FORM_DRAFTS = 'orvx.form.drafts.v1';
const batchDraftStorageKey = 'orvx.batch.drafts.v1';
/** Notifies mounted fields of a new value. */
export const FORM_DRAFT_FIELD_UPDATE_EVENT = 'orvx.form.draft.field.update';

const readAll = (key: string): PlainRecord =>
  asPlainObject(readStoredJson(scopedStorageKey(key), surroundings.windowStorage));

function writeEntry(key: string, name: string, entry: object): void {
  const all = { ...readAll(key), [name]: entry };
  isWritten(scopedStorageKey(key), JSON.stringify(all), surroundings.windowStorage);
}

const draftName = (page: string, businessMode: BusinessMode): string => `${businessMode}:${page}`;

/** Folders are remembered by `outputFolders`, and belong to the computer. */
export const isDraftField = (name: string): boolean => name !== '' && !name.includes('输出目录');

const textsOf = (fields: unknown): FieldTexts =>
  Object.fromEntries(
    Object.entries(asPlainObject(fields)).filter((entry): entry is [string, string] => {
      const [name, value] = entry;
      return isDraftField(name) && typeof value === 'string';
    }),
  );

export function loadFormDraft(page: PageKey, businessMode: BusinessMode): FormDraft {
  const entry = asPlainObject(readAll(FORM_DRAFTS)[draftName(page, businessMode)]);
  // Older entries are the fields themselves.
  return record(entry.params)
    ? { params: textsOf(entry.params), locked: textsOf(entry.locked) }
    : { params: textsOf(entry), locked: {} };
}

/** A field's text; a short alias of a prompt field reads that field. */
export function draftFieldValue(
  page: PageKey,
  businessMode: BusinessMode,
  name: string,
  fallback = '',
): string {
  const { params } = loadFormDraft(page, businessMode);
  return params[name] ?? params[templateFieldBaseName(name)] ?? fallback;
}

/** Adds these fields to the draft. Once prompts are written by hand, the template's values no longer count. */
export function saveFormDraft(
  page: PageKey,
  businessMode: BusinessMode,
  params: FieldTexts,
  locked: FieldTexts = {},
): void {
  const stored = loadFormDraft(page, businessMode);
  const [given, givenLocks] = [textsOf(params), textsOf(locked)];
  const replacesLocks =
    Object.keys(givenLocks).length > 0 || Object.keys(given).some((name) => name.startsWith('prompt_'));
  writeEntry(FORM_DRAFTS, draftName(page, businessMode), {
    params: { ...stored.params, ...given },
    locked: replacesLocks ? givenLocks : stored.locked,
  });
}

export function saveFormDraftField(
  page: PageKey,
  businessMode: BusinessMode,
  name: string,
  value: string,
): void {
  if (isDraftField(name)) saveFormDraft(page, businessMode, { [name]: value });
}

/** The template's values no longer count; what the user has typed stays. */
export function dropDraftLocks(page: PageKey, businessMode: BusinessMode): void {
  const name = draftName(page, businessMode);
  if (!record(readAll(FORM_DRAFTS)[name])) return;
  writeEntry(FORM_DRAFTS, name, { ...loadFormDraft(page, businessMode), locked: {} });
}

export interface DraftFieldUpdate {
  name: string;
  value?: string;
  /** Without it, the fields of every page take the value. */
  only?: { page: PageKey; businessMode: BusinessMode };
}

/** Mounted fields of this name take the value. */
export function notifyDraftFieldValue(name: string, value: string, only?: DraftFieldUpdate['only']): void {
  const detail: DraftFieldUpdate = { name, value, only };
  surroundings.events.dispatchEvent(new CustomEvent(FORM_DRAFT_FIELD_UPDATE_EVENT, { detail }));
}

type TextControl = HTMLInputElement | HTMLTextAreaElement | HTMLSelectElement;

const NO_TEXT = ['checkbox', 'radio', 'file', 'password', 'button', 'submit', 'reset', 'image', 'hidden'];

export const textControls = (form: Element): TextControl[] =>
  Array.from(form.querySelectorAll<TextControl>('input, textarea, select')).filter(
    (control) => !NO_TEXT.includes(control.type),
  );

/** Makes a field that masked a template's value editable again. */
export function clearTemplateMaskedValue(control: TextControl): void {
  const { dataset } = control;
  delete dataset.templateValue;
  delete dataset.templateLocked;
  control.disabled = false;
  if (control instanceof HTMLSelectElement) return;
  control.readOnly = false;
  if (dataset.templatePlaceholder !== undefined) control.placeholder = dataset.templatePlaceholder;
  delete dataset.templatePlaceholder;
}

/** A form's current values. A field that masks a template's value gives that value. */
export function formValues(form: HTMLFormElement): FormValues {
  const params: FieldTexts = {};
  const locked: FieldTexts = {};
  const prompts: string[] = [];
  const take = (name: string, value: string) => {
    params[name] = value;
    if (name.startsWith('prompt_') && value.trim()) prompts.push(value.trim());
  };
  for (const [name, value] of new FormData(form)) if (typeof value === 'string') take(name, value);
  for (const { name, dataset } of textControls(form)) {
    const value = dataset.templateValue?.trim();
    if (!name.trim() || !value) continue;
    take(name, value);
    locked[name] = value;
  }
  return { params, locked, prompt: prompts.join('\n\n') };
}

export function saveFormDraftFromElement(
  page: PageKey,
  businessMode: BusinessMode,
  form: HTMLFormElement,
): void {
  const { params, locked } = formValues(form);
  saveFormDraft(page, businessMode, params, locked);
}

/** Writes the draft into a form with uncontrolled fields. It fires no events, so nothing is saved again. @public */
export function restoreFormDraft(
  form: HTMLFormElement | null | undefined,
  page: PageKey,
  businessMode: BusinessMode,
  skipped: readonly string[] = [],
): void {
  if (!form) return;
  const { params, locked } = loadFormDraft(page, businessMode);
  for (const control of textControls(form)) {
    const { name, dataset } = control;
    if (!Object.hasOwn(params, name) || skipped.includes(name) || dataset.secret === 'true') continue;
    clearTemplateMaskedValue(control);
    control.value = locked[name] ?? params[name] ?? '';
  }
}

/** Batch pages keep records of their own form. */
export const readBatchDraft = (businessMode: BusinessMode, kind: string): PlainRecord =>
  asPlainObject(readAll(batchDraftStorageKey)[draftName(kind, businessMode)]);

/** Replaces the record whole. */
export const writeBatchDraft = (businessMode: BusinessMode, kind: string, draft: PlainRecord): void =>
  writeEntry(batchDraftStorageKey, draftName(kind, businessMode), draft);
