/*
 * Collects each parameter from the places and spellings in which a capability may state it, then
 * judges the find strictly. Choices must match the expected set, a range must be complete and
 * contain its own default, and one malformed image count spoils the count. The readers take the
 * whole capability, keep no state and can run in any order. `inNumericRange` serves `readRange`
 * for the default and can test a chosen value by the same rule.
 */
import { bothCases } from '../values/fieldText';
import { asPlainObject, type PlainRecord, record } from '../values/records';
import {
  CHOICE_LISTS,
  entryNamed,
  fieldMap,
  firstDefined,
  isExactly,
  isFiniteNumber,
  textChoices,
  valuesOf,
} from './capabilityFields';

// Reads the parameters of motion transfer out of its capability. Whatever is missing or malformed reads as null.

export interface NumericRange {
  /**
   * Lies between `min` and `max` and a whole number of steps above `min`; otherwise `readRange`
   * gives no range at all.
   */
  default: number;
  min: number;
  max: number;
  /**
   * Greater than 0 and counted from `min`, not from 0.
   */
  step: number;
}

/**
 * A capability can lower this number but not raise it. It also applies when no count is stated.
 */
export const MAX_MOTION_REFERENCE_IMAGES = 7;

const DEFAULT_FIELDS = ['default', 'default_value', 'defaultValue'];
const MAX_IMAGE_FIELDS = ['max_reference_images', 'maxReferenceImages'];

/**
 * These names don't say what increases, so they count only in sources that concern the reference
 * images or their start times. The longer names below speak for themselves and are looked up on
 * the capability and its limits.
 */
const STRICT_INCREASING_FLAGS = bothCases(
  'strict_increasing',
  'strictly_increasing',
  'require_strict_increasing',
);
const START_TIME_STRICT_FLAGS = bothCases(
  'start_time_strict_increasing',
  'start_times_strictly_increasing',
  'strict_increasing_start_times',
  'strict_start_times_increasing',
  'start_time_seconds_strict_increasing',
  'require_strict_increasing_start_times',
  'require_strictly_increasing_start_times',
);

/** A stated null hides the later sources. */
export const firstStated = (sources: unknown[], names: readonly string[]): unknown =>
  sources.map((source) => firstDefined(source, names)).find((value) => value !== undefined);

const limitRecord = (capability: PlainRecord, ...names: string[]): PlainRecord =>
  names.map((name) => record(entryNamed(capability.limits, name))).find(Boolean) ?? {};

/** The field's type words when it has some and all are among `allowed`; otherwise null. */
function typeWords(field: unknown, allowed: string[]): string[] | null {
  // Empty values count as unstated and are dropped. A value that isn't text becomes '' after that,
  // which matches no allowed word, so it fails the field instead of being skipped.
  const words = valuesOf(field, ['input_type', 'inputType', 'type', 'component'])
    .filter((word) => word !== undefined && word !== null && word !== '')
    .map((word) => (typeof word === 'string' ? word.trim().toLowerCase() : ''));
  return words.length > 0 && words.every((word) => allowed.includes(word)) ? words : null;
}

/** A choice between fixed texts. `names` are the field's names, the preferred one first. */
export function readChoice(capability: PlainRecord, names: string[], expected: readonly string[]) {
  const fields = fieldMap(capability);
  const own = names.find((name) => fields.has(name));
  const field = own === undefined ? undefined : fields.get(own);
  // The name under which the schema has the field goes first, so its enum options and limits
  // outrank those under another name. That it then occurs twice is harmless, as the first match is
  // used.
  const candidates = own ? [own, ...names] : names;
  const enumOptions = firstDefined(capability, ['enum_options', 'enumOptions']);
  const sources = [
    firstDefined(field, ['enum', 'options', 'values', 'enum_options', 'enumOptions']),
    ...candidates.map((name) => entryNamed(enumOptions, name)),
  ];
  // The first source with any choices decides alone; sources are not merged. An empty list in the
  // field lets the enum options speak.
  const choices = sources
    .map((source) => textChoices(Array.isArray(source) ? source : firstDefined(source, CHOICE_LISTS)))
    .find((found) => found.length > 0);
  // Duplicates don't matter, and neither does the order: ['720P', '480P'] is accepted and returned
  // in the expected order. With no choices found, the set is empty and so are the options.
  const options = isExactly([...new Set(choices)], expected) ? [...expected] : [];
  const stated = firstStated([field, limitRecord(capability, ...candidates)], DEFAULT_FIELDS);
  const preset = expected.find((value) => value === stated) ?? null;
  const isText = typeWords(field, ['string', 'select', 'enum']) !== null;
  return { options, preset, isValid: isText && options.length > 0 && preset !== null };
}

export function inNumericRange(value: unknown, range: NumericRange | null): value is number {
  if (!range || !isFiniteNumber(value) || value < range.min || value > range.max) return false;
  // Counted from the minimum, since the grid starts there. With min 0 and step 0.1, the value 0.7
  // gives 6.999999999999999 steps, which an exact test would refuse; the tolerance takes it as 7.
  // The value 0.35 is half a step off and fails. The tolerance grows with the number of steps, as
  // the rounding error does.
  const steps = (value - range.min) / range.step;
  return Math.abs(steps - Math.round(steps)) <= 1e-9 * Math.max(1, Math.abs(steps));
}

export function readRange(capability: PlainRecord, name: string): NumericRange | null {
  const field = fieldMap(capability).get(name);
  const words = typeWords(field, ['number', 'integer']);
  if (!words) return null;
  // Each property is looked up separately, so the field may state the bounds while the limits add
  // the step.
  const read = (names: string[]) => firstStated([field, limitRecord(capability, name)], names);
  const range = {
    default: read(DEFAULT_FIELDS),
    min: read(['minimum', 'min']),
    max: read(['maximum', 'max']),
    step: read(['step', 'multiple_of', 'multipleOf']),
  } as NumericRange;
  // The cast above proves nothing; this check does. Both functions return false for text, null and
  // undefined, so '24' isn't a number here. A single 'integer' among the type words demands whole
  // numbers for all four values.
  const areNumbers = Object.values(range).every(
    words.includes('integer') ? Number.isInteger : Number.isFinite,
  );
  // The step is tested first because `inNumericRange` divides by it. A default inside the range
  // also proves that `min` isn't above `max`.
  return areNumbers && range.step > 0 && inNumericRange(range.default, range) ? range : null;
}

export function readMaxReferenceImages(capability: PlainRecord): number | null {
  const ofField = ['maxItems', 'max_items', ...MAX_IMAGE_FIELDS, 'maximum', 'max'];
  const stated = [
    firstDefined(capability, MAX_IMAGE_FIELDS),
    firstDefined(capability.limits, MAX_IMAGE_FIELDS),
    firstDefined(fieldMap(capability).get('reference_images'), ofField),
    firstDefined(limitRecord(capability, 'reference_images'), ofField),
  ].filter((value) => value !== undefined);
  const isCount = (value: unknown): value is number => Number.isInteger(value) && Number(value) >= 1;
  // With nothing stated, `every` holds for the empty list and the result is 7. Stated counts of 9
  // and 5 give 5, but a single 2.5 or null among them gives null.
  return stated.every(isCount) ? Math.min(MAX_MOTION_REFERENCE_IMAGES, ...stated) : null;
}

export function requiresStrictStartTimes(capability: PlainRecord): boolean {
  const fields = fieldMap(capability);
  const images = fields.get('reference_images');
  // The properties of a single image are preferred; those on the list field itself are used only
  // when its items describe none.
  const properties = record(asPlainObject(images?.items).properties) ?? asPlainObject(images?.properties);
  const imageLimits = limitRecord(capability, 'reference_images');
  const aboutStartTimes = [
    fields.get('start_time_seconds') ?? properties.start_time_seconds,
    limitRecord(capability, 'start_time_seconds'),
    imageLimits,
    imageLimits.start_time_seconds,
    images,
    images?.items,
  ];
  // One flag that is exactly true is enough, and a false elsewhere doesn't outweigh it. The text
  // 'true' doesn't count.
  const says = (sources: unknown[], flags: string[]) =>
    sources.some((source) => valuesOf(source, flags).includes(true));
  return (
    says([capability, capability.limits], START_TIME_STRICT_FLAGS) ||
    says(aboutStartTimes, STRICT_INCREASING_FLAGS)
  );
}
