/*
 * Sorts video capabilities into a grid of two resolutions by three tier words and gives them
 * display labels. The resolution and the tier word are read separately, from the capability's
 * fields, its limits and its display name, and an entry exists only when both are found. The list
 * keeps one entry for each filled cell, in the order of the grid. The label function uses the same
 * match to decide whether a fixed label may apply.
 */
import { firstPresentValue } from '../values/fieldText';
import { asPlainObject } from '../values/records';
import { firstTruthy, textOf } from './capabilityFields';
import {
  capabilityDisplayName,
  capabilityModelId,
  isCapabilityAvailable,
  isRetiredVideoCapability,
  type VideoCapability,
} from './videoCapabilities';

type TierResolution = '480' | '720';
type TierWord = 'mini' | 'fast' | 'full';

export interface VideoTierEntry {
  key: string;
  resolution: TierResolution;
  tier: TierWord;
  /** The cleaned display name; may be empty. */
  label: string;
  capability: VideoCapability;
}

/**
 * The tier is the outer loop: 480-mini, 720-mini, 480-fast and so on. Lists come out in this
 * order, whatever the order of the capabilities.
 */
const VIDEO_TIERS = (['mini', 'fast', 'full'] as const).flatMap((tier) =>
  (['480', '720'] as const).map((resolution) => ({ key: `${resolution}-${tier}`, resolution, tier })),
);

const FIXED_VIDEO_MODEL_LABELS = new Map([
  ['video_omni', 'OMNI'],
  ['video_google_omni', 'OMNI'],
  ['video_grok_imagine', 'GROK 视频'],
  ['veo3.1-fast', 'VEO3.1 Fast'],
]);

const RESOLUTION_FIELDS = ['resolution', 'output_resolution', 'outputResolution'];
const TIER_FIELDS = [
  'variant',
  'version',
  'tier',
  'speed_tier',
  'speedTier',
  'model_tier',
  'modelTier',
  'edition',
];

const ownAndLimit = (capability: VideoCapability, names: string[]): unknown[] =>
  [capability, capability.limits].map((source) => firstPresentValue(source, names));

function videoTierResolution(capability: VideoCapability): TierResolution | null {
  const choices = asPlainObject(firstTruthy(capability, ['enum_options', 'enumOptions'])).resolution;
  // The order is the precedence: stated fields first, then the offered choices, the name last.
  // Choices of "1080p" and "720p" give 720, because the first has no match.
  const candidates = [
    ...ownAndLimit(capability, RESOLUTION_FIELDS),
    ...(Array.isArray(choices) ? choices : []),
    capabilityDisplayName(capability),
  ];
  // The lookarounds refuse digits inside a longer number: "1280x720" gives 720, "7200" gives
  // nothing.
  const found = candidates.map((candidate) => /(?<!\d)(?:480|720)(?!\d)/.exec(textOf(candidate))?.[0]);
  return (found.find(Boolean) as TierResolution | undefined) ?? null;
}

function tierWordFromText(value: unknown): TierWord | null {
  const text = textOf(value).toLowerCase();
  // The order of the tests settles texts with several words: "Mini Pro" is mini and "Pro Fast" is
  // full.
  if (/\bmini\b|迷你|轻量/.test(text)) return 'mini';
  if (/满血|正式|\b(?:full(?:[-_\s]?power)?|pro|max|standard|normal)\b/.test(text)) return 'full';
  return /\b(?:fast|turbo)\b|极速|快速/.test(text) ? 'fast' : null;
}

/**
 * The `\b` belongs to the Latin words alone. JavaScript finds no word boundary between two Chinese
 * characters, so "满血版" would fail with it.
 */
const WORD = String.raw`(?:(?:mini|fast|full|pro|standard|normal|max)\b|满血|正式)`;
/** A name only counts when it is about nothing but the tier: "720P Fast", "满血版 480P". */
const TIER_NAME = new RegExp(String.raw`^(?:480|720)p?\s*${WORD}|^${WORD}.*(?:480|720)p?$`, 'i');

function videoTierWord(capability: VideoCapability): TierWord | null {
  const name = capabilityDisplayName(capability);
  const candidates = [...ownAndLimit(capability, TIER_FIELDS), TIER_NAME.test(name) ? name : ''];
  return candidates.map(tierWordFromText).find(Boolean) ?? null;
}

/**
 * The edges are trimmed last, because removing the model name leaves separators there: "Seedance
 * 2.0 - 720P Fast" becomes " - 720P Fast", then "720P Fast".
 */
const cleanVideoModelLabel = (capability: VideoCapability): string =>
  capabilityDisplayName(capability)
    .replaceAll('正式版', '满血版')
    .replace(/\bseedance\b(?:[-\s]*\d+(?:\.\d+)*)?/gi, '')
    .replace(/\s{2,}/g, ' ')
    .replace(/^[-·：:\s]+|[-·：:\s]+$/g, '');

export function videoTierEntry(capability: VideoCapability | null | undefined): VideoTierEntry | null {
  if (!capability || isRetiredVideoCapability(capability)) return null;
  const [resolution, tier] = [videoTierResolution(capability), videoTierWord(capability)];
  const row = VIDEO_TIERS.find((each) => each.resolution === resolution && each.tier === tier);
  return row ? { ...row, label: cleanVideoModelLabel(capability), capability } : null;
}

/** One entry for each tier that is filled: the first available model, else the first. */
export function listVideoTierEntries(capabilities: readonly VideoCapability[]): VideoTierEntry[] {
  const entries = capabilities.flatMap((capability) => videoTierEntry(capability) ?? []);
  return VIDEO_TIERS.flatMap(({ key }) => {
    const ofTier = entries.filter((entry) => entry.key === key);
    // An unavailable model still fills its tier when no other does. An empty tier adds nothing.
    return ofTier.find(({ capability }) => isCapabilityAvailable(capability)) ?? ofTier[0] ?? [];
  });
}

export function videoModelLabel(capability: VideoCapability | null | undefined): string {
  if (!capability) return '';
  // A model with a tier entry keeps its cleaned name even if its id has a fixed label. A retired
  // one has no entry, so it can still get the fixed label.
  const fixed = videoTierEntry(capability) ? '' : FIXED_VIDEO_MODEL_LABELS.get(capabilityModelId(capability));
  return fixed || cleanVideoModelLabel(capability) || '视频模型';
}
