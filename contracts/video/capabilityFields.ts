import { contentFieldText } from '../values/fieldText';
import { asPlainObject, type PlainRecord, record } from '../values/records';

// Readers for capability records, which name one field in several ways. They differ in what ends the search.

export const MODEL_ID_FIELDS = ['model_id', 'modelId', 'model', 'id'];
export const PRICE_FIELDS = ['points_per_second', 'pointsPerSecond'];
export const STATUS_FIELDS = ['availability_status', 'availabilityStatus', 'status'];

export const valuesOf = (source: unknown, names: readonly string[]): unknown[] =>
  names.map((name) => asPlainObject(source)[name]);

/** Null counts as a value. */
export const definedValues = (source: unknown, names: readonly string[]): unknown[] =>
  valuesOf(source, names).filter((value) => value !== undefined);

/** Null ends the search. */
export const firstDefined = (source: unknown, names: readonly string[]): unknown =>
  definedValues(source, names)[0];

/** The first value other than null, looked up in each source in turn. */
export const firstNonNull = (sources: unknown[], names: readonly string[]): unknown =>
  sources.flatMap((source) => definedValues(source, names)).find((value) => value !== null);

export const firstTruthy = (source: unknown, names: readonly string[]): unknown =>
  valuesOf(source, names).find(Boolean);

/** Trimmed; the entries of a list are joined, and records have no text. */
export const textOf = (value: unknown): string => [value].flat().map(contentFieldText).join(',');

export const isFiniteNumber = (value: unknown): value is number => Number.isFinite(value);

/** A finite number, given as a number or as non-blank text. */
export function numericValue(value: unknown): number | null {
  const number = typeof value === 'string' && value.trim() !== '' ? Number(value) : value;
  return isFiniteNumber(number) ? number : null;
}

export function positiveNumber(value: unknown): number | null {
  const number = numericValue(value);
  return number !== null && number > 0 ? number : null;
}

const SWITCHED_OFF =
  /disabled|unavailable|not[_-]?configured|closed|offline|suspended|expired|未开放|不可用/i;

export const hasDisabledStatus = (capability: unknown): boolean =>
  valuesOf(capability, STATUS_FIELDS).some((status) => SWITCHED_OFF.test(textOf(status)));

const NAME_FIELDS = ['name', 'field', 'key', 'id'];

/** The entry for a field in a table, which is either keyed by name or a list of named records. */
export function entryNamed(table: unknown, name: string): unknown {
  if (!Array.isArray(table)) return asPlainObject(table)[name];
  return table.find((entry) => firstDefined(entry, NAME_FIELDS) === name);
}

/** The field records of a capability's schema by name. In a list, a later record replaces an earlier one. */
export function fieldMap(capability: unknown): Map<string, PlainRecord> {
  const schema = firstDefined(capability, ['field_schema', 'fieldSchema']);
  const entries = Array.isArray(schema)
    ? schema.map((field) => [firstDefined(field, NAME_FIELDS), field])
    : Object.entries(asPlainObject(schema));
  return new Map(
    entries.flatMap(([name, field]) => (typeof name === 'string' && record(field) ? [[name, field]] : [])),
  );
}

/** The members under which a record may list its choices. */
export const CHOICE_LISTS = ['values', 'options', 'enum', 'enum_options', 'enumOptions'];

/** Choices are plain values, or records with a `value`. */
export const choiceValues = (list: unknown): unknown[] =>
  Array.isArray(list) ? list.map((choice) => record(choice)?.value ?? choice) : [];

export const textChoices = (list: unknown): string[] =>
  choiceValues(list).filter((choice) => typeof choice === 'string');

/** The same entries in any order, and no more. */
export const isExactly = (values: readonly unknown[], expected: readonly unknown[]): boolean =>
  values.length === expected.length && expected.every((value) => values.includes(value));
