import { asPlainObject } from '../../contracts/values/records';
import { parseServerTime } from '../../contracts/values/stamps';
import type { VideoToolId } from '../../contracts/video/videoToolJob';

/** At the start, and after the account has changed. */
export const INITIAL_VIDEO_TOOLS_STATE = {
  capabilities: null,
  preparation: null,
  localMetadata: null,
  fileName: '',
  uploading: false,
  reading: false,
  canRead: false,
  submitting: false,
  loadingHistory: false,
  nextCursor: null,
  notice: '',
  cards: [],
} as const;

export const VIDEO_TOOL_GROUPS: readonly { key: string; label: string; tools: readonly VideoToolId[] }[] = [
  { key: 'enhance', label: '视频高清', tools: ['enhance_fast', 'enhance_standard'] },
  { key: 'erase', label: '去除字幕', tools: ['erase_standard', 'erase_refined'] },
  { key: 'voice', label: '人声分离', tools: ['separate_voice'] },
];

const VIDEO_TOOL_PREPARATION_MAX_AGE_MS = 72_000_000;

/** A preparation that is older, or has no readable time, must be read again before it is submitted. */
export function isPreparationCurrent({ created_at = '' }: { created_at?: string }, now: number): boolean {
  const created = parseServerTime(created_at);
  return created > 0 && now - created < VIDEO_TOOL_PREPARATION_MAX_AGE_MS;
}

/** After any other failure the submission may have been accepted, and must be looked up. */
export const isRejectedSubmitStatus = (error: unknown): boolean =>
  [400, 401, 402, 403, 404, 413, 415, 422, 429].some((status) => status === asPlainObject(error).status);

export const resolutionLabel = (value: string): string => (value === 'source' ? '' : value.toUpperCase());
