export interface SelectOption {
  value: string;
  label: string;
  disabled?: boolean;
}

/** From a table of values and their labels. */
export const optionsOf = (labels: Readonly<Record<string, string>>): SelectOption[] =>
  Object.entries(labels).map(([value, label]) => ({ value, label }));

/** For values that are their own labels; complete options stay as they are. */
export const plainOptions = (values: readonly (string | SelectOption)[]): SelectOption[] =>
  values.map((value) => (typeof value === 'string' ? { value, label: value } : value));
