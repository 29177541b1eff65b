const longestTimerMs = 2 ** 31 - 1;

/** A timeout signal, clamped to the range that timers support. */
export function timeLimit(milliseconds: number): AbortSignal {
  return AbortSignal.timeout(Math.min(Math.max(0, Math.ceil(milliseconds)), longestTimerMs));
}
