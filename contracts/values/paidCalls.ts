/**
 * `limitMs`: the host closes the connection of such a call then. `lostAfterMs`, counted from the sending: a request that
 * the service still doesn't know can no longer arrive, so the same may be ordered again. Any sooner, both would be paid
 * for, so the wait follows from the limit.
 */
const paidCall = (limitMs: number, marginMs = 30_000) => ({ limitMs, lostAfterMs: limitMs + marginMs });

const MINUTE_MS = 60_000;

/** The time limits of calls that cost points: for the calls, the host and all that wait for a lost request. */
export const paidCalls = {
  vessa35: paidCall(2.5 * MINUTE_MS),
  poseChange: paidCall(2 * MINUTE_MS, 13 * MINUTE_MS),
  /** Older models, image-set analyses, texts, the digital human and messages to the agent. */
  others: paidCall(20 * MINUTE_MS, MINUTE_MS),
} as const;
