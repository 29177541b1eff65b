import { ApiRequestError } from '../../../../contracts/errors/ApiRequestError';
import { errorDetailText } from '../../../../contracts/errors/errorPayload';
import { failureMessage } from '../../../../contracts/errors/failureMessage';
import { isServiceRefusal, wasNeverSent } from '../../../../contracts/errors/unknownOutcome';
import { poseWireRequestId } from '../../../../contracts/pose/PoseTask';
import { asPlainObject } from '../../../../contracts/values/records';
import type { Message } from '../../../ui/Tone';

export const RECONNECTING = '正在恢复连接';
export const NEVER_ARRIVED = '服务端没有收到这次请求，可以重新生成';

export const hasStatus = (error: unknown, status: number): error is ApiRequestError =>
  error instanceof ApiRequestError && error.status === status;

/** The service refuses the request for good, accepts no login, or the account lacks the right. */
const REFUSING = [422, 401, 403];

/** Nothing was admitted, or the service never got the request. */
export const isFreeRefusal = (error: unknown, requestId: string): boolean =>
  wasNeverSent(error) ||
  (REFUSING.some((status) => hasStatus(error, status)) &&
    isServiceRefusal(error, poseWireRequestId(requestId)));

const conflictOf = (error: unknown) => asPlainObject(hasStatus(error, 409) ? error.payload : null);

/** The quote was stale, and nothing was admitted. */
export const isPoseQuoteChanged = (error: unknown): boolean =>
  conflictOf(error).code === 'QUOTE_CHANGED' || conflictOf(error).error === 'QUOTE_CHANGED';

/** The request was never admitted, and nothing was charged. */
export const isPosePrecheckRejected = (error: unknown): boolean =>
  conflictOf(error).code === 'POSE_PRECHECK_REJECTED';

export const isPrecheckRejectedCause = (error: unknown): boolean =>
  error instanceof Error && isPosePrecheckRejected(error.cause);

export function poseFailure(error: unknown): Message {
  // Pose requests are refused with 422 for lack of points too, which the general wording calls a bad parameter.
  const lacksPoints = hasStatus(error, 422) && /余额不足|额度不足/.test(errorDetailText(error.payload));
  const said = failureMessage(error);
  if (!lacksPoints || said.reason === 'points') return said;
  return { text: '余额或额度不足，本次未扣点；请充值后再试', tone: 'error', reason: 'points' };
}

export const poseErrorText = (error: unknown): string => poseFailure(error).text;

/** The fields in which a card or a job keeps its failure. */
export function failureFields(error: unknown) {
  const { text, reason } = poseFailure(error);
  return { error: text, reason };
}
