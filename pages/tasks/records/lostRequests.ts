import { paidCalls } from '../../../contracts/values/paidCalls';
import { nowText } from '../../../contracts/values/stamps';
import { pageWide, surroundings } from '../../base/surroundings';
import type { GenerationTask } from './GenerationTask';
import { isAt, isReconnecting } from './requestStage';

/** Requests to older models whose reply was lost, and that the service doesn't know. */

/** Key in `details`: when the request left. */
export const SENT_AT = 'legacySentAt';
/** Key in `details`: when it counts as lost, unless the service knows it by then. */
const LOST_AT = 'legacyLostAt';

/** The service can be slow to list a request. */
const UNKNOWN_FOR_MS = 5 * 60_000;
/** Between two lookups. */
const LONGEST_PAUSE_MS = 2 * 60_000;

/** Since a restart, the service must have been asked for some minutes again. */
const lostTimes = pageWide(() => new Map<string, number>());

/** Call when the service doesn't know the request. `askedAt`: the computer can sleep before the answer arrives. */
export function noteMiss({ id, details }: GenerationTask, askedAt: number) {
  const { lostAfterMs } = paidCalls.others;
  const sentAt = Date.parse(details?.[SENT_AT] ?? '') || askedAt;
  const known = lostTimes().get(id) ?? Math.max(sentAt + lostAfterMs, askedAt + UNKNOWN_FOR_MS);
  // The clock can have been set back.
  const lostAt = Math.min(known, askedAt + lostAfterMs);
  lostTimes().set(id, lostAt);
  return { isLost: askedAt >= lostAt, details: { ...details, [LOST_AT]: new Date(lostAt).toISOString() } };
}

/** Call when the service knows the request after all: the wait begins anew. Returns the changes to its record. */
export function forgetMisses({ id, details }: GenerationTask): Pick<GenerationTask, 'details'> {
  lostTimes().delete(id);
  return details?.[LOST_AT] ? { details: { ...details, [LOST_AT]: '' } } : {};
}

/** What an order waits for while the request for the same picture is looked up; else empty. */
export function lookupNote(task: GenerationTask): string {
  const lostAt = Date.parse(task.details?.[LOST_AT] ?? '');
  if (!isAt(task, 'unanswered') || !(lostAt || isReconnecting(task))) return '';
  const end = lostAt + LONGEST_PAUSE_MS;
  // Past, until the service answers again after a restart or an outage.
  const limit = end > surroundings.now() ? `，最晚 ${nowText(new Date(end)).slice(0, 5)} 有结果` : '';
  return `正在确认原请求是否送达${limit}`;
}
