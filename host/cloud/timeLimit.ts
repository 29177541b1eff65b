const longestTimerMs = 2 ** 31 - 1;

/** Ends a call after so many milliseconds, whatever it is waiting for. */
export function timeLimit(milliseconds: number): AbortSignal {
  return AbortSignal.timeout(Math.min(Math.max(0, Math.ceil(milliseconds)), longestTimerMs));
}
