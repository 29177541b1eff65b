/*
 * Builds type guards for the input of operations, and combines them into guards for lists and
 * objects. A rule only accepts or refuses and converts nothing, so the accepted value is passed on
 * as it came.
 */
import { record } from '../../../contracts/values/records';

/** Checks one value of an agent's input, and gives it its type. */
export type Rule<Value> = (value: unknown) => value is Value;

type Fields = Record<string, Rule<unknown>>;
/**
 * Takes the type out of each rule, so a field with integer(0, 5) becomes a number.
 */
type Values<Of extends Fields> = { [Key in keyof Of]: Of[Key] extends Rule<infer Value> ? Value : never };

const RESERVED_KEYS = ['__proto__', 'constructor', 'prototype'];

/** Lengths count code points. */
export const text =
  (max: number, accepts = (value: string) => value !== ''): Rule<string> =>
  (value): value is string =>
    typeof value === 'string' && [...value].length <= max && accepts(value);

export const oneOf =
  <const Value extends string>(values: readonly Value[]): Rule<Value> =>
  (value): value is Value =>
    values.some((allowed) => allowed === value);

/**
 * Both limits are included. Number.isInteger refuses "5", 2.5 and NaN without converting them.
 */
export const integer =
  (min: number, max: number): Rule<number> =>
  (value): value is number =>
    Number.isInteger(value) && Number(value) >= min && Number(value) <= max;

export const flag: Rule<boolean> = (value) => typeof value === 'boolean';

/**
 * An empty list passes, so an operation that needs at least one entry has to check for it.
 */
export const list =
  <Item>(max: number, item: Rule<Item>): Rule<Item[]> =>
  (value): value is Item[] =>
    Array.isArray(value) && value.length <= max && value.every(item);

/** Any keys but the reserved ones, with any values. */
export const freeObject =
  (maxKeys: number): Rule<Record<string, unknown>> =>
  (value): value is Record<string, unknown> => {
    // For a value that is no record, keys becomes null and the next line refuses it.
    const keys = record(value) && Object.keys(value as object);
    return keys !== null && keys.length <= maxKeys && !keys.some((key) => RESERVED_KEYS.includes(key));
  };

/** Refuses every key that it doesn't list. */
export function object<Required extends Fields, Optional extends Fields>(
  required: Required,
  optional: Optional,
): Rule<Values<Required> & Partial<Values<Optional>>> {
  const rules = new Map([...Object.entries(required), ...Object.entries(optional)]);
  return (value): value is Values<Required> & Partial<Values<Optional>> => {
    const fields = record(value);
    // An unlisted key has no rule, so its lookup gives undefined and the object is refused. An
    // optional key that is present has to pass its rule: a limit of undefined doesn't count as
    // left out.
    return (
      fields !== null &&
      Object.keys(required).every((key) => Object.hasOwn(fields, key)) &&
      Object.entries(fields).every(([key, field]) => rules.get(key)?.(field))
    );
  };
}
