import { paramValue } from '../../../../contracts/legacy/formFields';
import type { FieldTexts } from '../../../forms/formDrafts';
import { plainOptions, type SelectOption } from '../../../ui/selectOptions';

/** A form is a list of these, computed from the page, its models and its draft. */
export type FormField =
  | { kind: 'input' | 'textarea'; name: string; label: string; placeholder: string }
  | SelectField
  | { kind: 'fixed'; label: string; value: string; note: string }
  | { kind: 'note'; label: string };

export interface SelectField {
  kind: 'select';
  name: string;
  label: string;
  options: readonly SelectOption[];
  value: string;
  note?: string;
  disabled?: boolean;
  onChange?: (value: string) => void;
}

export const input = (name: string, label: string, placeholder: string): FormField => ({
  kind: 'input',
  name,
  label,
  placeholder,
});

export const textarea = (name: string, label: string, placeholder: string): FormField => ({
  kind: 'textarea',
  name,
  label,
  placeholder,
});

export const note = (label: string): FormField => ({ kind: 'note', label });

/** Shows the draft's value when it is offered, else the default, else the first option. */
export function select(
  draft: FieldTexts,
  name: string,
  label: string,
  values: readonly (string | SelectOption)[],
  defaultValue?: string,
): SelectField {
  const options = plainOptions(values);
  // A template of another form may hold the value under another name with the same ending.
  const stored = draft[name] ?? paramValue(draft, name.replace(/^.*_/, ''));
  const offered = (wanted?: string) => options.find(({ value }) => value === wanted);
  const shown = offered(stored) ?? offered(defaultValue) ?? options[0];
  return { kind: 'select', name, label, options, value: shown?.value ?? '' };
}

/** The value shown by the list whose name ends with this label. */
export const selectedValue = (fields: readonly FormField[], label: string): string | undefined =>
  fields.find((field): field is SelectField => field.kind === 'select' && field.name.endsWith(label))?.value;
