export interface SelectOption {
  value: string;
  label: string;
  disabled?: boolean;
}

/** Options from a record of values and labels. */
export const optionsOf = (labels: Readonly<Record<string, string>>): SelectOption[] =>
  Object.entries(labels).map(([value, label]) => ({ value, label }));

/** Uses plain values as their own labels; complete options are unchanged. */
export const plainOptions = (values: readonly (string | SelectOption)[]): SelectOption[] =>
  values.map((value) => (typeof value === 'string' ? { value, label: value } : value));
