import { surroundings } from '../../base/surroundings';

/**
 * The service tells little about a task's progress, so it is guessed from the waiting time: quick at first, then
 * ever slower, and never finished. Pages ask about every three seconds and say how often they have asked.
 */

export type ProgressKind = 'image' | 'video';

const PROGRESS_POLL_TICK_MS = 3_000;
export const IMAGE_PROGRESS_WINDOW_MS = 20 * 60_000;
const VIDEO_PROGRESS_WINDOW_MS = 40 * 60_000;

const COURSES = {
  image: { start: 72, end: 94, window: IMAGE_PROGRESS_WINDOW_MS },
  video: { start: 35, end: 92, window: VIDEO_PROGRESS_WINDOW_MS },
};

const elapsed = (polls: number): number => Math.max(0, Math.round(polls) - 1) * PROGRESS_POLL_TICK_MS;

export const unfinishedProgressLimit = (kind: ProgressKind): number => COURSES[kind].end;

export function simulatedTaskProgress(polls: number, kind: ProgressKind = 'image'): number {
  const { start, end, window } = COURSES[kind];
  return Math.round(start + (end - start) * Math.sqrt(Math.min(1, elapsed(polls) / window)));
}

/** For callers without a poll count. */
export const progressSince = (createdAt: string | undefined): number =>
  simulatedTaskProgress(1 + (surroundings.now() - Date.parse(createdAt ?? '') || 0) / PROGRESS_POLL_TICK_MS);

export function waitedText(polls: number): string {
  const total = Math.round(elapsed(polls) / 1000);
  if (total < 60) return `已等待${Math.max(1, total)}秒`;
  const [minutes, seconds] = [Math.floor(total / 60), total % 60];
  return seconds > 0 ? `已等待约${minutes}分${seconds}秒` : `已等待约${minutes}分钟`;
}
