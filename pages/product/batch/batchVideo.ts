import { videoModelLabelById } from '../../../contracts/video/videoFormOptions';

export const BATCH_VIDEO_MODEL_OPTIONS = [{ value: 'video_google_omni', label: 'OMNI' }] as const;

export const BATCH_VIDEO_DURATIONS: readonly string[] = ['4', '6', '8', '10'];
export const BATCH_VIDEO_RATIOS: readonly string[] = ['9:16', '16:9'];
export const BATCH_VIDEO_RESOLUTIONS: readonly string[] = ['720P', '1080P'];
export const MAX_VIDEO_TASKS = 10;

export const batchVideoModelLabel = (model: string): string =>
  BATCH_VIDEO_MODEL_OPTIONS.find(({ value }) => value === model)?.label ?? videoModelLabelById(model);

export function batchVideoSize(resolution: string, ratio: string): string {
  const [long, short] = resolution === '1080P' ? [1920, 1080] : [1280, 720];
  return ratio === '16:9' ? `${long}x${short}` : `${short}x${long}`;
}
