import { machine } from './machine';

// Replaces `node:timers/promises` and the host's `timeLimit`.

export const setTimeout = (milliseconds: number): Promise<void> => machine.wait(milliseconds);

export function timeLimit(milliseconds: number): AbortSignal {
  const limit = new AbortController();
  void machine.wait(milliseconds).then(() => limit.abort('timeout'));
  return limit.signal;
}
