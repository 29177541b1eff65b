export interface PosePollState {
  /** Queries started. */
  attempts: number;
  /** Failed queries in a row. */
  failures: number;
  /** The task is not queried for `pauseMs` after `queriedAt`. */
  queriedAt: number;
  pauseMs: number;
}

export const FRESH_POLL_STATE: PosePollState = { attempts: 0, failures: 0, queriedAt: 0, pauseMs: 0 };
const POSE_POLL_ATTEMPT_CAP = 360;

export function pollStateAfterQuery(
  before: PosePollState,
  hasFailed: boolean,
  queriedAt: number,
): PosePollState {
  const attempts = before.attempts + 1;
  if (!hasFailed)
    return { attempts, failures: 0, queriedAt, pauseMs: attempts >= POSE_POLL_ATTEMPT_CAP ? 60_000 : 0 };
  const failures = before.failures + 1;
  return { attempts, failures, queriedAt, pauseMs: Math.min(300_000, 5_000 * 2 ** failures) };
}
