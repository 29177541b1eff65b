import { machine } from './machine';

// Replaces `node:timers/promises` and the host's time limits.

export const setTimeout = (milliseconds: number): Promise<void> => machine.wait(milliseconds);

export function timeLimit(milliseconds: number): AbortSignal {
  const limit = new AbortController();
  void machine.wait(milliseconds).then(() => limit.abort('timeout'));
  return limit.signal;
}

/** Simulated files arrive in one piece. */
export const renewableLimit = (milliseconds: number) => ({ signal: timeLimit(milliseconds), renew() {} });
