const longestTimerMs = 2 ** 31 - 1;

const within = (milliseconds: number): number =>
  Math.min(Math.max(0, Math.ceil(milliseconds)), longestTimerMs);

/** A timeout signal, clamped to the range that timers support. */
export const timeLimit = (milliseconds: number): AbortSignal => AbortSignal.timeout(within(milliseconds));

/** The same, but the time begins anew with each call of `renew`. */
export function renewableLimit(milliseconds: number): { signal: AbortSignal; renew(): void } {
  const limit = new AbortController();
  const timer = setTimeout(() => limit.abort(), within(milliseconds)).unref();
  return { signal: limit.signal, renew: () => void timer.refresh() };
}
