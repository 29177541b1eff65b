/*
 * Holds the forms' built-in choices for video models, and estimates a price from them. OMNI goes
 * by two ids: the catalogue lists it as `video_omni`, while the forms offer it as
 * `video_google_omni`, so a lookup has to mind which one it was given. No capability is read here,
 * so the figures are only defaults.
 */
import { compactPointText } from '../values/points';
import { positiveNumber } from './capabilityFields';
import { isGoogleOmniModel } from './videoCapabilities';

/**
 * Serves both models and durations: `value` is a model id in one case and a number of seconds as
 * text in the other.
 */
export interface VideoOption {
  value: string;
  label: string;
  /** A default estimate, or words that say where the price comes from. */
  points: string;
  disabled?: boolean;
  note?: string;
}

const PRICED_BY_SERVICE = '服务端返回';

/**
 * Disabled models stay listed so that their label and points can still be looked up by id; only
 * `videoModelOptions` leaves them out.
 */
export const videoModelCatalog: readonly VideoOption[] = [
  { value: 'video_grok_imagine', label: 'GROK 视频', points: '1', disabled: true, note: '已下线' },
  { value: 'video_omni', label: 'OMNI', points: PRICED_BY_SERVICE },
  { value: 'veo3.1-fast', label: 'VEO3.1 Fast', points: '5', disabled: true, note: '上游维护中' },
];

export const isOmniVideoModel = (id: unknown): boolean => id === 'video_omni';

/** Either of the two ids. */
export const isOmniModel = (id: unknown): id is string => isOmniVideoModel(id) || isGoogleOmniModel(id);

export const videoModelOptions: readonly VideoOption[] = videoModelCatalog
  .filter(({ disabled }) => !disabled)
  .map((option) => (isOmniVideoModel(option.value) ? { ...option, value: 'video_google_omni' } : option));

/** One point up to six seconds, then one for every five seconds begun. */
export function videoDurationPoints(seconds: string | number): string {
  // Seven seconds give 7 / 5, rounded up to 2, and eleven give 3. Input that isn't a positive
  // number counts as 0 and so costs one point.
  const length = positiveNumber(seconds) ?? 0;
  return length <= 6 ? '1' : String(Math.ceil(length / 5));
}

const durationOptions = (lengths: number[], points: (seconds: number) => string): readonly VideoOption[] =>
  lengths.map((seconds) => ({ value: String(seconds), label: `${seconds}秒`, points: points(seconds) }));

const ratioOptions: readonly string[] = ['9:16', '16:9', '1:1', '2:3', '3:2'];
const omniRatioOptions: readonly string[] = ['9:16', '16:9'];
/**
 * The points come to 1, 2, 3, 4 and 6 for these lengths.
 */
const videoDurationOptions = durationOptions([6, 10, 15, 20, 30], videoDurationPoints);
const vessaVideo41DurationOptions = durationOptions([1, 2, 3, 4, 5, 6, 7, 8, 9, 10], () => PRICED_BY_SERVICE);
const googleOmniDurationOptions = durationOptions([4, 6, 8, 10], () => PRICED_BY_SERVICE);

/** Whether the model takes an explicit ratio and duration. */
export const videoModelHasFormatOptions = (id: string): boolean =>
  id === 'video_grok_imagine' || isOmniModel(id);

export const videoRatioOptionsForModel = (id: string): readonly string[] =>
  isOmniModel(id) ? omniRatioOptions : ratioOptions;

/**
 * Each default must occur in the list that `videoDurationOptionsForModel` gives for the same id:
 * 10 is in both OMNI lists, and 6 is in the general one.
 */
export const defaultVideoDuration = (id: string): string => (isOmniModel(id) ? '10' : '6');

export function videoDurationOptionsForModel(id: string): readonly VideoOption[] {
  if (isOmniVideoModel(id)) return vessaVideo41DurationOptions;
  return isGoogleOmniModel(id) ? googleOmniDurationOptions : videoDurationOptions;
}

const catalogEntry = (id: string) => videoModelCatalog.find(({ value }) => value === id);

export const videoModelPoints = (id: string): string => catalogEntry(id)?.points ?? '0.8';

export const videoModelLabelById = (id: string): string =>
  catalogEntry(isGoogleOmniModel(id) ? 'video_omni' : id)?.label ?? '视频模型';

/** A default to show before the service has quoted. */
export function estimatedVideoPoints(model: string, seconds: string | number = '6'): string {
  // Both OMNI ids are settled before the last line, because `videoModelPoints` would give words
  // for `video_omni` and the general 0.8 for the other.
  if (isOmniVideoModel(model)) return '0';
  if (isGoogleOmniModel(model)) return compactPointText((positiveNumber(seconds) ?? 0) * 0.5);
  return model === 'video_grok_imagine' ? videoDurationPoints(seconds) : videoModelPoints(model);
}
