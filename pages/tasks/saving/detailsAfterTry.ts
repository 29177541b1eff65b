import type { MessageReason } from '../../../contracts/errors/Message';
import { pageWide, surroundings } from '../../base/surroundings';
import type { GenerationTask } from '../records/GenerationTask';
import { RESULT_LOST } from '../records/requestStage';

/** An outage at the service ends sooner. */
const GIVEN_UP_AFTER_MS = 10 * 60_000;
/** A longer time without a try says nothing about the service: the computer slept. */
const LONGEST_PAUSE_MS = 5 * 60_000;

/** For how long the service has refused to give the finished pictures, by request. */
const refusals = pageWide(() => new Map<string, { triedAt: number; lastedMs: number }>());

/** Whether a failure means that the service didn't give the pictures. Undefined when it could not be reached. */
export const meansSourceLost = (reason?: MessageReason): boolean | undefined =>
  reason === 'offline' ? undefined : reason !== 'storage';

/**
 * A request's details after a try to save its pictures. `isSourceLost`: the service didn't give them. Without a
 * connection nothing new is known.
 */
export function detailsAfterTry(
  { id, details = {} }: Pick<GenerationTask, 'id' | 'details'>,
  isSourceLost: boolean | undefined,
): Record<string, string> {
  const triedAt = surroundings.now();
  const last = refusals().get(id) ?? { triedAt, lastedMs: 0 };
  const pause = Math.min(Math.max(0, triedAt - last.triedAt), LONGEST_PAUSE_MS);
  const lastedMs = last.lastedMs + pause;
  if (isSourceLost) refusals().set(id, { triedAt, lastedMs });
  else refusals().delete(id);
  if (isSourceLost === undefined) return details;
  const earlier = details[RESULT_LOST] ?? '';
  const isLost = isSourceLost && (earlier !== '' || lastedMs >= GIVEN_UP_AFTER_MS);
  return isLost === (earlier !== '') ? details : { ...details, [RESULT_LOST]: isLost ? 'yes' : '' };
}
