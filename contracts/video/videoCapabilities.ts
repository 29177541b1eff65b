/*
 * Reads what the service says about a video model, such as its id, its price and whether it can be
 * used. Several fields are looked up under more than one spelling, and the price and video-input
 * readers also look into `limits`. A reading that can't be made out becomes an empty text or null
 * instead of an error. `availableGoogleOmniModelIds` applies these readers to a whole reply and
 * reduces it to the model for batches.
 */
import { asPlainObject, type PlainRecord, recordsIn } from '../values/records';
import {
  firstNonNull,
  firstTruthy,
  hasDisabledStatus,
  MODEL_ID_FIELDS,
  numericValue,
  PRICE_FIELDS,
  textOf,
  valuesOf,
} from './capabilityFields';

/** The service's description of one video model. Any field may be missing or of another type. */
export type VideoCapability = Readonly<PlainRecord>;

type MaybeCapability = VideoCapability | null | undefined;

const GOOGLE_OMNI = 'video_google_omni';

/**
 * Entries must be in lower case, because `isRetiredVideoModel` lowers the id before looking it up.
 */
const RETIRED_VIDEO_MODEL_IDS: ReadonlySet<string> = new Set([
  'video_grok_imagine',
  'veo3.1-fast',
  'veo3.1-pro',
  'veo3.1',
  'video_sora2',
  'video_seedance_2_0_mini_480p',
  'video_seedance_2_0_mini_720p',
  'video_seedance_2_0_fast_480p',
  'video_seedance_2_0_fast_720p',
  'video_seedance_2_0_full_480p',
  'video_seedance_2_0_full_720p',
  'video_jimeng_2_0_fast_480p',
  'video_jimeng_2_0_fast_720p',
  'video_jimeng_2_0_480p',
  'video_jimeng_2_0_720p',
  'doubao-seedance-2-0-fast-260128',
  'video_seedance_2_0_fast',
  'seedance_2_0_fast',
  'video_seedance_2_fast',
  'seedance_2_fast',
  'doubao-seedance-2-0-260128',
  'video_seedance_2_0',
  'seedance_2_0',
  'video_seedance_2',
  'seedance_2',
  'video_jimeng_2_720p',
  'jimeng_2_720',
  'jimeng_2',
  'video_jimeng_3_0_720p',
  'video_jimeng_3_720p',
  'video_jimeng_i2v',
  'video_jimeng_i2v_camera',
  'video_replace_face',
  'video_replace_product',
  'jimeng_3_0_720p',
  'jimeng_3_720p',
]);

export const capabilityModelId = (capability: MaybeCapability): string =>
  textOf(firstTruthy(capability, MODEL_ID_FIELDS));

export const capabilityDisplayName = (capability: MaybeCapability): string =>
  textOf(firstTruthy(capability, ['display_name', 'displayName', 'name']));

/** Pages key their model lists by `model`. */
export function withCapabilityModelKey(
  capability: VideoCapability,
): (VideoCapability & { model: string }) | null {
  // The found id is written after the spread, so it replaces any `model` that the capability
  // already had. The capability itself isn't changed.
  const model = capabilityModelId(capability);
  return model ? { ...capability, model } : null;
}

export const isRetiredVideoModel = (id: unknown): boolean =>
  RETIRED_VIDEO_MODEL_IDS.has(textOf(id).toLowerCase());

export const isRetiredVideoCapability = (capability: MaybeCapability): boolean =>
  isRetiredVideoModel(capabilityModelId(capability));

/**
 * Unlike the check for retired models, this comparison is exact: an id with other capitals or
 * outer spaces doesn't match.
 */
export const isGoogleOmniModel = (id: unknown): boolean => id === GOOGLE_OMNI;

/** Batches have one video model, whatever an old draft has stored. */
export const normalizeBatchVideoModel = (_stored?: unknown): string => GOOGLE_OMNI;

export function isCapabilityAvailable(capability: MaybeCapability): boolean {
  // These flags can only rule a model out. When they are missing, the status fields decide.
  if (!capability || capability.enabled === false || capability.available === false) return false;
  return !hasDisabledStatus(capability);
}

/** Zero is a valid price here, and a blank text counts as zero. */
export function capabilityPointsPerSecond(capability: MaybeCapability): number | null {
  // A null price gives way to the one in `limits`, but an unreadable one doesn't: 'abc' beside a
  // limit of 2 gives null, so a malformed price isn't hidden by another.
  const given = firstNonNull([capability, capability?.limits], PRICE_FIELDS);
  const price = typeof given === 'string' && given.trim() === '' ? 0 : numericValue(given);
  return price !== null && price >= 0 ? price : null;
}

/** Null when the capability doesn't say. */
export function readSupportsVideoInput(capability: MaybeCapability): boolean | null {
  const given = firstNonNull(
    [capability, capability?.limits],
    ['supports_video_input', 'supportsVideoInput'],
  );
  // Other types are compared as words, so 1 and 'YES' both mean true.
  if (typeof given === 'boolean') return given;
  const word = textOf(given).toLowerCase();
  if (['true', '1', 'yes', 'enabled', 'supported'].includes(word)) return true;
  return ['false', '0', 'no', 'disabled', 'unsupported'].includes(word) ? false : null;
}

/** The models that a video batch may use, from the reply of `fetchVideoCapabilities`. */
export function availableGoogleOmniModelIds(reply: unknown): string[] {
  // The reply's own lists come before those under `data`, and this order decides which one is
  // used.
  const lists = [reply, asPlainObject(reply).data].flatMap((source) =>
    valuesOf(source, ['models', 'capabilities']),
  );
  // An empty array is truthy, so the first list present is taken even if it has no entries; lists
  // are never merged. An entry must also say `available: true` outright, whereas
  // `isCapabilityAvailable` alone accepts a missing flag.
  const isOffered = recordsIn(lists.find(Boolean)).some(
    (entry) =>
      isGoogleOmniModel(capabilityModelId(entry)) && entry.available === true && isCapabilityAvailable(entry),
  );
  return isOffered ? [GOOGLE_OMNI] : [];
}
