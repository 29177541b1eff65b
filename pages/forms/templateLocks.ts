import { compactText, isPromptField, promptTextFromPromptParams } from '../../contracts/legacy/formFields';
import type { BusinessMode } from '../../contracts/values/businessMode';
import type { PageKey } from '../../contracts/values/pages';
import {
  clearTemplateMaskedValue,
  dropDraftLocks,
  type FieldTexts,
  type FormValues,
  loadFormDraft,
} from './formDrafts';

/** Clears the template locks of every mounted form, and of the given page's draft. */
export function clearTemplateLocksForCurrentForm(page?: PageKey, businessMode?: BusinessMode): void {
  const held = document.querySelectorAll<HTMLInputElement | HTMLTextAreaElement | HTMLSelectElement>(
    '[data-template-locked="true"]',
  );
  for (const control of held) {
    clearTemplateMaskedValue(control);
    // So that its form saves itself.
    for (const type of ['input', 'change']) control.dispatchEvent(new Event(type, { bubbles: true }));
  }
  if (page && businessMode) dropDraftLocks(page, businessMode);
}

/**
 * What a form sends while a template is applied: its prompts are the template's, everything else is the template's
 * only where the user left it empty. `namedForPage` gives the template's values the names that the page's fields have.
 */
export function mergeTemplateDraftValues(
  page: PageKey,
  businessMode: BusinessMode,
  values: FormValues,
  namedForPage: (page: PageKey, values: FieldTexts) => FieldTexts,
): FormValues {
  const held = namedForPage(page, loadFormDraft(page, businessMode).locked);
  if (Object.keys(held).length === 0) return values;
  const params = { ...held, ...values.params };
  for (const [name, value] of Object.entries(held)) {
    const text = compactText(value);
    if (text && (isPromptField(name) || !compactText(params[name] ?? ''))) params[name] = text;
  }
  return {
    params,
    locked: { ...held, ...values.locked },
    prompt: promptTextFromPromptParams(params) || values.prompt,
  };
}
