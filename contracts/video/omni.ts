/*
 * Works out whether an OMNI capability offers something this client can send, and narrows it to
 * those choices. `omniCapability` gathers durations, ratios, resolutions, media inputs and the
 * price through the helpers, then reports the first requirement that fails. Choices are settled by
 * agreement: whichever places state a list or a bound must all permit a value, and at least one
 * has to state something. Media inputs work the other way round and are open until something
 * closes them.
 */
import { asPlainObject, type PlainRecord } from '../values/records';
import {
  choiceValues,
  definedValues,
  firstNonNull,
  MODEL_ID_FIELDS,
  numericValue,
  PRICE_FIELDS,
  positiveNumber,
  valuesOf,
} from './capabilityFields';
import { isCapabilityAvailable } from './videoCapabilities';
import { isOmniModel } from './videoFormOptions';

/**
 * The one duration on offer, in seconds. Lists and bounds of a capability are tested only for
 * whether they admit it.
 */
export const OMNI_DURATION = 10;

/** A capability that requires any other field asks for something that this client can't send. */
const OMNI_REQUEST_FIELDS = [
  'model',
  'model_id',
  'business_mode',
  'workspace',
  'output_count',
  'client_request_id',
  'prompt',
  'duration',
  'duration_seconds',
  'aspect_ratio',
  'aspectRatio',
  'ratio',
  'resolution',
  'images',
  'video',
];

export interface OmniCapability {
  model: string;
  selectable: boolean;
  disabledReason: string | null;
  /**
   * Null when no positive price is stated, which also makes the capability unselectable.
   */
  pointsPerSecond: number | null;
  /**
   * Stays at 1 even if the capability allows more images.
   */
  maxImages: 0 | 1;
  supportsVideoInput: boolean;
  options: { durations: number[]; ratios: string[]; resolutions: string[] };
  defaults: { duration: number | null; ratio: string | null; resolution: string | null };
}

const schemaOf = (capability: unknown): PlainRecord =>
  asPlainObject(firstNonNull([capability], ['field_schema', 'fieldSchema']));

/** Each place that lists choices for these names gives one group. A value is allowed when all groups have it. */
function choiceGroups(capability: PlainRecord, names: string[]): unknown[][] {
  // Each find becomes a group, even a malformed one. Text where a list belongs, as in
  // `enum_options: { resolution: '720p' }`, therefore blocks the values instead of being ignored.
  return [
    ...valuesOf(schemaOf(capability), names).flatMap((field) => definedValues(field, ['enum', 'options'])),
    ...definedValues(firstNonNull([capability], ['enum_options', 'enumOptions']), names),
  ].map(choiceValues);
}

function omniAllowedValues(
  capability: PlainRecord,
  names: string[],
  candidates: string[],
  foldsCase = false,
) {
  // Anything but text becomes null, which equals no candidate. With `foldsCase` the candidates
  // themselves must be in lower case, as only the stated values are folded.
  const normalized = (value: unknown) => {
    if (typeof value !== 'string') return null;
    return foldsCase ? value.trim().toLowerCase() : value.trim();
  };
  // A value stated directly on the capability or its limits narrows the choice like a list does;
  // `flat` lets it be a single value or an array. With `aspect_ratio: '9:16'`, only that ratio is
  // left.
  const stated = [capability, capability.limits].flatMap((source) => definedValues(source, names));
  const groups = [...choiceGroups(capability, names), ...stated.map((value) => choiceValues([value].flat()))];
  // `every` holds for an empty list, so without the length test a capability that states nothing
  // would allow each candidate.
  const allowed = candidates.filter(
    (candidate) => groups.length > 0 && groups.every((group) => group.map(normalized).includes(candidate)),
  );
  const preferred = valuesOf(schemaOf(capability), names)
    .map((field) => normalized(asPlainObject(field).default))
    .find((value) => value !== null);
  // The schema's default counts only if it is allowed. With a default of '16:9' and only '9:16'
  // allowed, the result is '9:16'; with nothing allowed it is null.
  return { allowed, defaultValue: allowed.find((value) => value === preferred) ?? allowed[0] ?? null };
}

function allowsDuration(capability: PlainRecord): boolean {
  const names = ['duration', 'duration_seconds'];
  const records = [schemaOf(capability), capability.limits].flatMap((source) => valuesOf(source, names));
  // Gathers the bounds from the field, from the limits and from the keys that name the duration
  // themselves. A bound that can't be read as a number stays in the list as null, so that it fails
  // the check below instead of vanishing.
  const bounds = (keys: string[], ownKey: string) =>
    [
      ...records.flatMap((each) => definedValues(each, keys)),
      ...[capability.limits, capability].flatMap((source) => definedValues(source, [ownKey])),
    ].map(numericValue);
  const [minimums, maximums] = [
    bounds(['minimum', 'min'], 'min_duration'),
    bounds(['maximum', 'max'], 'max_duration'),
  ];
  const groups = choiceGroups(capability, names);
  // A list is enough, and so is a pair of bounds, but one bound alone is not. Whatever is stated
  // must then agree: bounds of 5 and '10' admit 10 seconds, while a maximum of 8 refuses them even
  // if a list contains 10.
  return (
    (groups.length > 0 || (minimums.length > 0 && maximums.length > 0)) &&
    groups.every((group) => group.map(numericValue).includes(OMNI_DURATION)) &&
    minimums.every((least) => least !== null && least <= OMNI_DURATION) &&
    maximums.every((most) => most !== null && most >= OMNI_DURATION)
  );
}

const MEDIA_INPUTS = {
  images: { flags: ['supports_image_input', 'supportsImageInput'], count: 'max_image_count' },
  video: { flags: ['supports_video_input', 'supportsVideoInput'], count: 'max_video_count' },
};

function omniMediaInputOpen(capability: PlainRecord, field: keyof typeof MEDIA_INPUTS): boolean {
  const { flags, count } = MEDIA_INPUTS[field];
  const stated = (names: string[]) =>
    [capability, capability.limits].flatMap((source) => definedValues(source, names));
  const counts = [
    ...stated([count]),
    ...definedValues(schemaOf(capability)[field], ['maxItems', 'max_items']),
  ];
  // Silence leaves the input open. An explicit false closes it, and so does any count below 1 or
  // one that can't be read, which is taken as 0.
  return !stated(flags).includes(false) && counts.every((most) => (numericValue(most) ?? 0) >= 1);
}

export function omniRequiredFields(capability: unknown): string[] {
  // Joins the names listed as required with the schema fields marked as required. A name found in
  // both places occurs twice, which doesn't matter for a check of each name.
  const listed = valuesOf(capability, ['required_fields', 'requiredFields']).filter(Array.isArray).flat();
  const marked = Object.entries(schemaOf(capability)).filter(
    ([, field]) => asPlainObject(field).required === true,
  );
  return [...listed.filter((name) => typeof name === 'string'), ...marked.map(([name]) => name)];
}

/** Null for the capability of any other model. */
export function omniCapability(value: unknown): OmniCapability | null {
  const capability = asPlainObject(value);
  const model = firstNonNull([capability], MODEL_ID_FIELDS);
  if (!isOmniModel(model)) return null;
  const durations = allowsDuration(capability) ? [OMNI_DURATION] : [];
  const ratios = omniAllowedValues(capability, ['aspect_ratio', 'aspectRatio', 'ratio'], ['16:9', '9:16']);
  const resolutions = omniAllowedValues(capability, ['resolution'], ['720p'], true);
  const options = { durations, ratios: ratios.allowed, resolutions: resolutions.allowed };
  const pointsPerSecond = positiveNumber(firstNonNull([capability, capability.limits], PRICE_FIELDS));
  const isOpen = {
    images: omniMediaInputOpen(capability, 'images'),
    video: omniMediaInputOpen(capability, 'video'),
  };
  // A required image or video can be sent only while that input is open, so for these two the list
  // of request fields isn't enough.
  const canSend = (name: string) =>
    name === 'images' || name === 'video' ? isOpen[name] : OMNI_REQUEST_FIELDS.includes(name);
  const hasParameters =
    Object.values(options).every((list) => list.length > 0) && omniRequiredFields(capability).every(canSend);
  // The order decides which message is shown when several requirements fail: a disabled capability
  // without a price is reported as disabled.
  const requirements: [boolean, string][] = [
    [capability.enabled === true, 'OMNI 能力未启用'],
    [isCapabilityAvailable(capability), 'OMNI 能力暂不可用'],
    [pointsPerSecond !== null, 'OMNI 能力缺少有效单价'],
    [hasParameters, 'OMNI 参数能力不可用'],
  ];
  const disabledReason = requirements.find(([holds]) => !holds)?.[1] ?? null;
  return {
    model,
    selectable: disabledReason === null,
    disabledReason,
    pointsPerSecond,
    maxImages: isOpen.images ? 1 : 0,
    supportsVideoInput: isOpen.video,
    options,
    defaults: {
      duration: durations[0] ?? null,
      ratio: ratios.defaultValue,
      resolution: resolutions.defaultValue,
    },
  };
}
