import { transportError } from '../../../contracts/errors/transportError';
import { surroundings } from '../../base/surroundings';

export interface CallCancellation {
  readonly signal: AbortSignal;
  /** Settles with `work`, or rejects as soon as the call is cancelled; a later result is dropped. */
  race<Result>(work: Promise<Result>): Promise<Result>;
  end(): void;
}

/** Combines the caller's signal and the timeout. Whichever fires first determines the error. */
export function beginCancellation(caller: AbortSignal | null | undefined, timeoutMs = 0): CallCancellation {
  const controller = new AbortController();
  const { signal } = controller;
  const abort = () => controller.abort(transportError('request_aborted'));
  const giveUp = () => controller.abort(transportError('request_timeout'));
  const keepWaiting = timeoutMs > 0 ? surroundings.after(timeoutMs, giveUp) : undefined;
  const cancelled = new Promise<never>((_, reject) => {
    signal.addEventListener('abort', () => reject(signal.reason), { once: true });
  });
  // Avoids an unhandled rejection when the call is cancelled while nothing awaits it.
  cancelled.catch(() => {});
  caller?.addEventListener('abort', abort, { once: true });
  if (caller?.aborted) abort();
  return {
    signal,
    async race(work) {
      const result = await Promise.race([cancelled, work]);
      signal.throwIfAborted();
      return result;
    },
    end() {
      keepWaiting?.();
      caller?.removeEventListener('abort', abort);
    },
  };
}
