/*
 * Reads the final charge out of a service receipt, or returns undefined when it can't be relied
 * on. The task must first qualify as a queued one. Then ids, charge flag and amounts are gathered
 * from two levels of the receipt and judged together, so a single contradiction voids the whole
 * receipt.
 */
import { contentFieldText } from '../../../contracts/values/fieldText';
import { type PlainRecord, record } from '../../../contracts/values/records';
import { pointFromResponse } from '../../api/taskReply';
import type { GenerationTask } from '../records/GenerationTask';

/** One queued request for one task of its own. */
const isQueuedTask = ({ id, taskId, generationRoute, regenerateRequest: request }: GenerationTask): boolean =>
  Boolean(taskId?.startsWith('imageq_')) &&
  !generationRoute &&
  request?.submitMethod === 'generation' &&
  request.payload.client_request_id === id;

/** The final charge of a queued task. Nothing unless the receipt is for this request and all its amounts agree. */
export function legacySettlementFromResponse(
  task: GenerationTask,
  receipt: unknown,
): { charged: boolean; chargedPoints: string } | undefined {
  const top = record(receipt);
  if (!top || !isQueuedTask(task)) return undefined;
  const levels: PlainRecord[] = [top, record(top.data)].filter((level) => level !== null);
  const given = (...fields: string[]) =>
    levels.flatMap((level) => fields.map((field) => level[field])).filter((value) => value != null);
  // A field that is given nowhere has to fail, and `every` alone would pass an empty list.
  const names = (field: string, own?: string) =>
    given(field).length > 0 && given(field).every((id) => id === own);
  const [charged, ...sameCharged] = given('charged');
  const amounts = given('charged_points', 'chargedPoints').map(contentFieldText).filter(Boolean).map(Number);
  const chargedPoints = pointFromResponse(receipt, ['charged_points', 'chargedPoints']);
  // Without an amount, NaN fails the finite check below. An unreadable amount fails too, as NaN
  // never equals itself.
  const [points = Number.NaN] = amounts;
  // An uncharged receipt must say 0: `charged` false with 5 points is refused.
  const isSound =
    names('task_id', task.taskId) &&
    names('client_request_id', task.id) &&
    typeof charged === 'boolean' &&
    sameCharged.every((other) => other === charged) &&
    amounts.every((amount) => amount === points) &&
    Number.isFinite(points) &&
    (charged ? points >= 0 : points === 0);
  return isSound ? { charged, chargedPoints } : undefined;
}
