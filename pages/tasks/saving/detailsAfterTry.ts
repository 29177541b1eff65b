import { pageWide, surroundings } from '../../base/surroundings';
import type { GenerationTask } from '../records/GenerationTask';
import { RESULT_LOST } from '../records/requestStage';

/** An outage at the service ends sooner. */
const GIVEN_UP_AFTER_MS = 10 * 60_000;

/** Since when the service has refused to give the finished pictures, by request. */
const refusedSince = pageWide(() => new Map<string, number>());

/**
 * A request's details after a try to save its pictures. `isSourceLost`: the service didn't give them. A full disk is no
 * such case, however long it lasts.
 */
export function detailsAfterTry(
  { id, details = {} }: GenerationTask,
  isSourceLost: boolean,
): Record<string, string> {
  const now = surroundings.now();
  const since = refusedSince().get(id) ?? now;
  if (isSourceLost) refusedSince().set(id, since);
  else refusedSince().delete(id);
  const earlier = details[RESULT_LOST] ?? '';
  const isLost = isSourceLost && (earlier !== '' || now - since >= GIVEN_UP_AFTER_MS);
  return isLost === (earlier !== '') ? details : { ...details, [RESULT_LOST]: isLost ? 'yes' : '' };
}
