import { UserRefusal } from '../../../contracts/errors/customerMessage';
import {
  isFinalRefusal,
  isForOtherRequest,
  isUnknownSubmitOutcome,
} from '../../../contracts/errors/unknownOutcome';
import { generationV2ErrorCode } from '../../../contracts/generation-v2/taskReceipts';
import { isSameJson } from '../../../contracts/values/records';
import { isGatewayReply } from '../../api/taskReply';
import { isoNow } from '../../base/isoNow';
import { holdReserve } from '../../base/storageReserve';
import { withTimeout } from '../../base/withTimeout';
import type { GenerationSubmissionState, RegenerateRequest } from '../records/GenerationTask';
import { storedTask } from '../records/generationTaskStore';
import { SENT_AT } from '../records/lostRequests';
import type { TaskUnderway } from '../records/TaskUnderway';

/** Some legacy models answer with the picture itself; the reply to a v2 request only names its task. */
const replyLimit = ({ submitMethod }: RegenerateRequest): number =>
  (submitMethod === 'generation-v2' ? 3 : 20) * 60_000;

/** How the sending of a request ended. Only after a refusal may the user try again. */
export type SendOutcome =
  | { kind: 'answered'; reply: unknown }
  /** It may have been accepted, and charged. */
  | { kind: 'unknown'; error: unknown }
  | { kind: 'refused'; error: unknown }
  /** The account has signed out. `refusal`: what the service answered all the same, if it has ordered nothing. */
  | { kind: 'left'; refusal?: unknown };

/**
 * Stores a request, reads it back and sends it. It is marked as possibly sent just before submission, and a marked
 * request is only ever looked up, so nothing is sent twice. When the mark can't be stored, nothing is sent.
 */
export async function sendStoredRequest(
  underway: TaskUnderway,
  request: RegenerateRequest,
  send: (beforeSend: () => void) => Promise<unknown>,
  notStored: string,
): Promise<SendOutcome> {
  let mayHaveLeft = false;
  const store = (state: GenerationSubmissionState, details = underway.task.details) => {
    underway.note({ regenerateRequest: request, generationSubmissionState: state, details });
    const stored = underway.isCurrent() ? storedTask(underway.task.id) : undefined;
    const isSame = isSameJson(stored?.regenerateRequest, request);
    if (stored?.generationSubmissionState === state && isSame) return;
    // Without the body there may be room to store the failure.
    if (!isSame) underway.note({ regenerateRequest: undefined });
    throw new UserRefusal(notStored, { reason: 'storage' });
  };
  try {
    if (!holdReserve()) throw new UserRefusal(notStored, { reason: 'storage' });
    store('unconfirmed');
    const sending = send(() => {
      store('unknown', { ...underway.task.details, [SENT_AT]: isoNow() });
      mayHaveLeft = true;
    });
    const reply = await withTimeout(replyLimit(request), sending);
    if (!underway.isCurrent()) return { kind: 'left' };
    const isOurs = !isForOtherRequest(reply, underway.task.id) && !isGatewayReply(reply);
    return isOurs ? { kind: 'answered', reply } : { kind: 'unknown', error: undefined };
  } catch (error) {
    const isUnverified = mayHaveLeft && generationV2ErrorCode(error) === 'TASK_PROTOCOL_UNVERIFIED';
    if (!underway.isCurrent()) {
      const isRefused = mayHaveLeft && !isUnverified && isFinalRefusal(error, underway.task.id);
      return { kind: 'left', refusal: isRefused ? error : undefined };
    }
    return {
      kind:
        isUnverified || isUnknownSubmitOutcome(error, mayHaveLeft, underway.task.id) ? 'unknown' : 'refused',
      error,
    };
  }
}
