export interface SelectOption {
  value: string;
  label: string;
  disabled?: boolean;
}

/** From a table of values and their labels. */
export const optionsOf = (labels: Readonly<Record<string, string>>): SelectOption[] =>
  Object.entries(labels).map(([value, label]) => ({ value, label }));

/** For values that are their own labels. */
export const plainOptions = (values: readonly string[]): SelectOption[] =>
  values.map((value) => ({ value, label: value }));
