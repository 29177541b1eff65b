import { isWithin } from './isWithin';
import { surroundings } from './surroundings';

/** After this time a task is polled less often. */
export const LONG_TASK_MS = 15 * 60_000;
export const LONG_TASK_PAUSE_MS = 60_000;
const FORGIVEN_FAILURES = 3;
const FIRST_FAILURE_PAUSE_MS = 30_000;
const LONGEST_PAUSE_MS = 5 * 60_000;

/** The pause after this many consecutive failures. */
export const pauseAfterFailures = (failures: number): number =>
  Math.min(LONGEST_PAUSE_MS, 3_000 * 2 ** Math.max(0, failures - 1));

interface Course {
  startedAt: number;
  attempts: number;
  failures: number;
  finishedAt: number;
  pauseMs: number;
}

/** Backs off background polling for old tasks and after failures. */
export function createPollBackoff(now: () => number = () => surroundings.now(), attemptCap = 90) {
  const courses = new Map<string, Course>();
  const paused = (id: string): boolean => {
    const course = courses.get(id);
    return course !== undefined && isWithin(course.pauseMs, course.finishedAt, now());
  };

  function pause({ startedAt, attempts, failures }: Course): number {
    const extra = failures - FORGIVEN_FAILURES;
    if (extra > 0) return Math.min(LONGEST_PAUSE_MS, FIRST_FAILURE_PAUSE_MS * 2 ** (extra - 1));
    const isLong = attempts >= attemptCap || now() - startedAt >= LONG_TASK_MS;
    return isLong ? LONG_TASK_PAUSE_MS : 0;
  }

  return {
    paused,
    /** False while the task is paused; a user-initiated query resets the pause. */
    begin(id: string, startedAt?: number, reset = false): boolean {
      if (reset) courses.delete(id);
      if (paused(id)) return false;
      const isKnownStart = !reset && startedAt !== undefined && startedAt > 0 && Number.isFinite(startedAt);
      const course = courses.get(id) ?? {
        startedAt: isKnownStart ? startedAt : now(),
        attempts: 0,
        failures: 0,
        finishedAt: 0,
        pauseMs: 0,
      };
      courses.set(id, { ...course, attempts: course.attempts + 1 });
      return true;
    },
    finish(id: string, hasFailed = false): void {
      const course = courses.get(id);
      if (!course) return;
      course.failures = hasFailed ? course.failures + 1 : 0;
      course.finishedAt = now();
      course.pauseMs = pause(course);
    },
    clear: (): void => courses.clear(),
  };
}
