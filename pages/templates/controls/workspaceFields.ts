import {
  clearTemplateMaskedValue,
  type FieldTexts,
  isDraftField,
  textControls,
} from '../../forms/formDrafts';
import { normalizeTemplatePayload } from '../store/templatePayload';

/** Reads and fills the controls inside a `TemplateWorkspace`. */

const templateControls = (workspace: Element | null) =>
  (workspace ? textControls(workspace) : []).filter(
    ({ name, dataset }) => isDraftField(name) && dataset.secret !== 'true',
  );

export const collectCurrentTemplatePayload = (workspace: Element | null): FieldTexts =>
  normalizeTemplatePayload(
    Object.fromEntries(
      templateControls(workspace)
        .filter(({ value }) => value.trim())
        .map(({ name, value }) => [name, value]),
    ),
  );

export const collectTemplateAssetScope = (workspace: Element | null): string[] =>
  Array.from(
    workspace?.querySelectorAll<HTMLInputElement>('input[name^="template_asset_"]:checked') ?? [],
    ({ value }) => value,
  );

export const isTemplateProtected = (workspace: Element | null): boolean =>
  Boolean(workspace?.querySelector('input[name="template_protected"]:checked'));

/** Fills the controls as typing would, and returns their number. A list that lacks the value keeps its choice. */
export function applyTemplateToCurrentForm(workspace: Element | null, payload: FieldTexts): number {
  let filled = 0;
  for (const control of templateControls(workspace)) {
    const value = Object.hasOwn(payload, control.name) ? payload[control.name] : undefined;
    if (value === undefined) continue;
    if (
      control instanceof HTMLSelectElement &&
      !Array.from(control.options).some((option) => option.value === value && !option.disabled)
    )
      continue;
    clearTemplateMaskedValue(control);
    // Through the prototype: React's own setter on the element would hide the change from `onChange`.
    Reflect.set(Object.getPrototypeOf(control), 'value', value, control);
    for (const type of ['input', 'change']) control.dispatchEvent(new Event(type, { bubbles: true }));
    filled += 1;
  }
  return filled;
}
