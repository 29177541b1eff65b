import { transportError } from '../../../contracts/errors/transportError';
import { surroundings } from '../../base/surroundings';

export interface CallCancellation {
  readonly signal: AbortSignal;
  /** Finishes with the work, or fails as soon as the call is cancelled; a later result is dropped. */
  race<Result>(work: Promise<Result>): Promise<Result>;
  end(): void;
}

/** One end for a call: its caller gives up, or its time is over. Whichever comes first names the failure. */
export function beginCancellation(caller: AbortSignal | null | undefined, timeoutMs = 0): CallCancellation {
  const controller = new AbortController();
  const { signal } = controller;
  const abort = () => controller.abort(transportError('request_aborted'));
  const giveUp = () => controller.abort(transportError('request_timeout'));
  const keepWaiting = timeoutMs > 0 ? surroundings.after(timeoutMs, giveUp) : undefined;
  const cancelled = new Promise<never>((_, reject) => {
    signal.addEventListener('abort', () => reject(signal.reason), { once: true });
  });
  // A call that is cancelled between two waits has nobody listening at that moment.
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
