/*
 * Reads the parameters and material layout out of a MiniMax H3 capability and compares them with
 * what this client can send. `readH3Schema` finds the duration, resolution and ratio fields,
 * collects their defaults and choices, and asks `materialContract` how images are sent; video and
 * audio inputs are judged apart by `describesMediaInput`. The same fact may be stated on the
 * field, on the capability or in its limits, so helpers search these places. Choices and duration
 * bounds take the first place that answers, while maximums from all searched places must agree. A
 * mismatch comes out as false or null.
 */
import { asPlainObject, type PlainRecord, record } from '../values/records';
import {
  CHOICE_LISTS,
  choiceValues,
  entryNamed,
  fieldMap,
  firstDefined,
  isExactly,
  isFiniteNumber,
  textChoices,
  valuesOf,
} from './capabilityFields';

// Reads the parameters and the material layout of MiniMax H3 out of its capability.

export const H3_RESOLUTIONS = ['768P', '2K'];
export const H3_RATIOS = ['adaptive', '21:9', '16:9', '4:3', '1:1', '3:4', '9:16'];
/**
 * The bounds 4 and 15 are repeated in `isDurationField`, so both places must change together.
 */
export const H3_DURATIONS = [4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15];
/**
 * The order matters: `roleFields` in the request builder takes the roles by position.
 */
export const H3_IMAGE_ROLES = ['first_frame', 'last_frame', 'reference_image'];

const LIST_TYPES = ['array', 'array<object>', 'list', 'multiple'];
const TEXT_TYPES = ['string', 'select', 'enum'];
const FRAME_TYPES = ['image', 'asset', 'file', 'url', 'string'];
const MAX_IMAGE_FIELDS = ['max_reference_images', 'maxReferenceImages'];
const MAX_FIELDS = ['max', 'maximum', 'maxItems'];

export interface H3Schema {
  isValid: boolean;
  defaults: { duration: number | null; resolution: string | null; ratio: string | null };
  /** In the service's order. */
  options: { resolutions: string[]; ratios: string[] };
  /** Whether images go into one list with roles, or into a field for each role. */
  materialContract: 'image_refs' | 'role_fields' | null;
}

interface NamedField {
  name: string;
  field: PlainRecord;
}

/**
 * Ignores case and outer spaces. A missing type becomes empty text, which is in none of the
 * accepted lists.
 */
function typeOf(field: unknown): string {
  const { type } = asPlainObject(field);
  return typeof type === 'string' ? type.trim().toLowerCase() : '';
}

function choicesOf<Choice>(
  capability: PlainRecord,
  { name, field }: NamedField,
  read: (list: unknown) => Choice[],
): Choice[] {
  // The field's own list wins if `read` finds at least one usable entry in it. An empty list, or
  // one with entries of the wrong type, falls through to the capability-wide table.
  const own = read(firstDefined(field, ['enum', 'options', 'enum_options', 'enumOptions']));
  if (own.length > 0) return own;
  const enumOptions = firstDefined(capability, ['enum_options', 'enumOptions']);
  const entry = entryNamed(enumOptions, name);
  // In a list of named records the choices sit in a member of the entry; in a table keyed by name
  // the entry is itself the list.
  return read(Array.isArray(enumOptions) ? firstDefined(entry, CHOICE_LISTS) : entry);
}

function isDurationField(capability: PlainRecord, duration: NamedField): boolean {
  const { name, field } = duration;
  // The limits are consulted just when the field states no bound. A null on the field ends the
  // search and then fails the comparison.
  const bound = (names: string[]) => {
    const own = firstDefined(field, names);
    return own === undefined ? firstDefined(entryNamed(capability.limits, name), names) : own;
  };
  const listsAll = isExactly(
    choicesOf(capability, duration, (list) => choiceValues(list).filter(isFiniteNumber)),
    H3_DURATIONS,
  );
  const type = typeOf(field);
  // Whole seconds can be shown in three ways: by type `integer`, by type `number` with step 1, or
  // by listing all of 4 to 15. A `number` with the choices 4 and 5 shows none of them.
  const isWhole =
    type === 'integer' ||
    (type === 'number' && field.step === 1) ||
    (['number', 'select', 'enum'].includes(type) && listsAll);
  return isWhole && bound(['minimum', 'min']) === 4 && bound(['maximum', 'max']) === 15;
}

/** At least one number is stated, and all say the same. */
function allState(values: unknown[], expected: number): boolean {
  // Values that are not numbers are skipped: 9 with '9' and undefined passes, 9 with 8 fails, and
  // no number at all fails.
  const numbers = values.filter(isFiniteNumber);
  return numbers.length > 0 && numbers.every((number) => number === expected);
}

/** Every place where a maximum for a field may be stated. */
function collectedBounds(
  capability: PlainRecord,
  name: string,
  capabilityKeys: string[],
  fieldKeys: string[],
): unknown[] {
  // An entry in the limits may be a bare number or a record. For `first_frame`, both `first_frame:
  // 1` and `first_frame: { max: 1 }` yield 1, as does `max_first_frame: 1`.
  const inLimits = valuesOf(capability.limits, [name, ...capabilityKeys]);
  return [
    ...valuesOf(capability, capabilityKeys),
    ...valuesOf(fieldMap(capability).get(name), fieldKeys),
    ...inLimits.flatMap((limit) => (record(limit) ? valuesOf(limit, fieldKeys) : [limit])),
  ];
}

function isListOfRoles(field: PlainRecord | undefined, roles: string[]): boolean {
  const items = asPlainObject(field?.items);
  // The role may be described among the item's properties or directly on the item; the first is
  // preferred when it is a record.
  const role = record(asPlainObject(items.properties).role) ?? items.role;
  return (
    LIST_TYPES.includes(typeOf(field)) &&
    isExactly(textChoices(firstDefined(role, ['enum', 'options', 'values'])), roles)
  );
}

function materialContract(capability: PlainRecord): H3Schema['materialContract'] {
  const fields = fieldMap(capability);
  const frames = ['first_frame', 'last_frame'];
  // Needed for both layouts: each frame must have a stated maximum, and every one stated must be
  // 1.
  if (!frames.every((name) => allState(collectedBounds(capability, name, [`max_${name}`], MAX_FIELDS), 1)))
    return null;

  const list = fields.get('image_refs');
  // The presence of `image_refs` settles the layout. If it is described wrongly the result is
  // null, and the role fields are not tried.
  if (list) {
    const limitRecords = valuesOf(capability.limits, ['image_refs', 'reference_image', 'reference_images']);
    const sources = [capability, list, fields.get('reference_image'), ...limitRecords, capability.limits];
    // This list holds frames as well as reference images, so its length limit may be above 9, and
    // it may be missing. A limit of 8 fails.
    const hasRoom = valuesOf(list, ['maxItems', 'max_items'])
      .filter(isFiniteNumber)
      .every((most) => most >= 9);
    // Unlike the length limit, the number of reference images must be stated at least once, and
    // each statement must be exactly 9.
    const takesNine = allState(
      sources.flatMap((source) => valuesOf(source, MAX_IMAGE_FIELDS)),
      9,
    );
    return isListOfRoles(list, H3_IMAGE_ROLES) && takesNine && hasRoom ? 'image_refs' : null;
  }
  const hasRoleFields =
    frames.every((name) => FRAME_TYPES.includes(typeOf(fields.get(name)))) &&
    LIST_TYPES.includes(typeOf(fields.get('images'))) &&
    allState(
      collectedBounds(capability, 'images', MAX_IMAGE_FIELDS, [...MAX_IMAGE_FIELDS, ...MAX_FIELDS]),
      9,
    );
  return hasRoleFields ? 'role_fields' : null;
}

/** Whether reference videos or audios are described exactly as this client sends them. */
export function describesMediaInput(capability: PlainRecord, kind: 'video' | 'audio'): boolean {
  const name = `${kind}_refs`;
  const field = fieldMap(capability).get(name);
  const bounds = collectedBounds(
    capability,
    name,
    [`max_reference_${kind}s`, `max_${kind}_count`],
    ['max_items', ...MAX_FIELDS],
  );
  const references = valuesOf(asPlainObject(field?.items).properties, ['asset_id', 'url']);
  // A missing field fails at once, as it has no list type. The maximum of 3 has to match the role
  // limits in the material check, and both `asset_id` and `url` must be described as text.
  return (
    isListOfRoles(field, [`reference_${kind}`]) &&
    allState(bounds, 3) &&
    references.every((each) => typeOf(each) === 'string')
  );
}

/**
 * Shared with the draft check, which has to test the defaults without the validity flag.
 */
export const hasAgreedDefaults = ({ duration, resolution, ratio }: H3Schema['defaults']): boolean =>
  duration === 5 && resolution === '2K' && ratio === 'adaptive';

export function readH3Schema(capability: PlainRecord): H3Schema {
  const fields = fieldMap(capability);
  // Earlier names win. The name that was found is kept with the field, because the choices and
  // limits are looked up under it.
  const find = (...names: string[]): NamedField | undefined =>
    names.flatMap((name) => {
      const field = fields.get(name);
      return field ? [{ name, field }] : [];
    })[0];
  const [duration, resolution, ratio] = [
    find('duration', 'duration_seconds'),
    find('resolution'),
    find('ratio', 'aspect_ratio'),
  ];
  // One missing field makes the whole result empty, including the material contract, even if the
  // images are described correctly.
  if (!duration || !resolution || !ratio) {
    const defaults = { duration: null, resolution: null, ratio: null };
    return { isValid: false, defaults, options: { resolutions: [], ratios: [] }, materialContract: null };
  }
  // A default of the wrong type becomes null, so a duration default of '5' ends up failing
  // `hasAgreedDefaults`.
  const textDefault = ({ field }: NamedField) => (typeof field.default === 'string' ? field.default : null);
  const defaults = {
    duration: isFiniteNumber(duration.field.default) ? duration.field.default : null,
    resolution: textDefault(resolution),
    ratio: textDefault(ratio),
  };
  const options = {
    resolutions: choicesOf(capability, resolution, textChoices),
    ratios: choicesOf(capability, ratio, textChoices),
  };
  const contract = materialContract(capability);
  const isValid =
    isDurationField(capability, duration) &&
    [resolution, ratio].every(({ field }) => TEXT_TYPES.includes(typeOf(field))) &&
    hasAgreedDefaults(defaults) &&
    isExactly(options.resolutions, H3_RESOLUTIONS) &&
    isExactly(options.ratios, H3_RATIOS) &&
    contract !== null;
  // The values are returned even when they are not valid; `minimaxH3Capability` passes them on
  // next to the reason.
  return { isValid, defaults, options, materialContract: contract };
}
