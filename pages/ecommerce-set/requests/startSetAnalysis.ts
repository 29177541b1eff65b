import { buildSetAnalysisRequest } from '../../../contracts/ecommerce-set/buildSetAnalysisRequest';
import { UserRefusal } from '../../../contracts/errors/customerMessage';
import { errorPayloadOrSelf } from '../../../contracts/errors/errorPayload';
import { isForOtherRequest, isUnknownSubmitOutcome } from '../../../contracts/errors/unknownOutcome';
import { unwrapEnvelope } from '../../api/transport/requestJson';
import { announce } from '../../base/announce';
import { beginWait, isAfterPress } from '../../base/pressSeries';
import { makeClientRequestId } from '../../base/requestIds';
import { surroundings } from '../../base/surroundings';
import { withMinimumDuration } from '../../base/withMinimumDuration';
import { withTimeout } from '../../base/withTimeout';
import { SET_NOT_STORED_MESSAGE } from '../records/setRecords';
import { ANALYSIS_UNCONFIRMED_MESSAGE, setAnalysisSnapshot } from '../replies/readSetAnalysis';
import { isRetryableSetFailure, setFailureMessage } from '../replies/setFailureMessage';
import { hasAnalysisResult, isFailedSetReply, setTaskIdOf } from '../replies/setReplies';
import { allPrompts } from '../state/modePlans';
import type { SetDesigner } from '../state/SetDesigner';
import { noCurrentSet } from '../state/SetDesignerState';
import { currentSetSpec } from '../state/setDraft';
import { setFormStatus } from '../state/setFormStatus';
import { SET_NOT_OFFERED_MESSAGE } from '../state/setMessages';
import { sayWaiting, updatePendingRequest } from './currentRequest';
import {
  type EcommerceSetPendingRequest,
  ecommercePendingWithTask,
  failedEcommerceStatus,
  LOST_REQUEST_MS,
  lostRequestMessage,
  SET_TASK_WAIT_MS,
} from './EcommerceSetPendingRequest';
import { acceptSetAnalysis, DEFERRED_MESSAGE, failSetRequest, pollSetTask } from './followSetRequest';
import { guardOlderSetRequests } from './guardOlderSetRequests';
import { isParked, parkSetRequest } from './parkedSetRequests';
import { replacePendingSetRequest, writePendingSetRequest } from './pendingSetRequests';
import { withAskedPhotos } from './withAnalysis';

type Submission =
  | { kind: 'finished'; reply: unknown }
  | { kind: 'failed'; failure: unknown }
  | { kind: 'accepted'; taskId: string }
  /** It may have been accepted and charged. Without a task id it can't be queried, and is never sent again. */
  | { kind: 'unknown'; error?: unknown };

async function submit(designer: SetDesigner, clientRequestId: string): Promise<Submission> {
  try {
    const sending = designer.api.analyzeEcommerceSet(
      buildSetAnalysisRequest(designer.state, clientRequestId),
    );
    const reply = await withTimeout(LOST_REQUEST_MS, sending);
    // Throws for a failing code.
    unwrapEnvelope(reply);
    if (isForOtherRequest(reply, clientRequestId)) return { kind: 'unknown', error: reply };
    if (isFailedSetReply(reply)) return { kind: 'failed', failure: reply };
    if (hasAnalysisResult(reply)) return { kind: 'finished', reply };
    const taskId = setTaskIdOf(reply);
    return taskId ? { kind: 'accepted', taskId } : { kind: 'unknown' };
  } catch (error) {
    const mayBeCharged = isRetryableSetFailure(error) || isUnknownSubmitOutcome(error, true, clientRequestId);
    if (!mayBeCharged) return { kind: 'failed', failure: error };
    const taskId = setTaskIdOf(errorPayloadOrSelf(error));
    return taskId ? { kind: 'accepted', taskId } : { kind: 'unknown', error };
  }
}

/** The page has closed or the account has changed: the account's next recovery shows the outcome. */
function storeForLater(request: EcommerceSetPendingRequest, submission: Submission): void {
  const completed = (analysisSnapshot: unknown): EcommerceSetPendingRequest => ({
    ...request,
    status: 'completed_analysis',
    analysisSnapshot,
  });
  const outcome = () => {
    if (submission.kind === 'finished') return completed(setAnalysisSnapshot(submission.reply));
    if (submission.kind === 'failed')
      return completed(failedEcommerceStatus(setFailureMessage(submission.failure)));
    const taskId = submission.kind === 'accepted' ? submission.taskId : '';
    return ecommercePendingWithTask(request, taskId, true);
  };
  const answered = outcome();
  // A later request may have parked it meanwhile.
  if (!replacePendingSetRequest(answered) && isParked(request)) parkSetRequest(answered);
}

async function follow(designer: SetDesigner, request: EcommerceSetPendingRequest, submission: Submission) {
  const stoppedWaiting = request.status === 'deferred';
  if (submission.kind === 'finished') return acceptSetAnalysis(designer, request, submission.reply);
  if (submission.kind === 'failed') return failSetRequest(designer, request, submission.failure);
  if (submission.kind === 'accepted') {
    const accepted = ecommercePendingWithTask(request, submission.taskId, stoppedWaiting);
    updatePendingRequest(designer, accepted);
    if (stoppedWaiting) return sayWaiting(designer, accepted, DEFERRED_MESSAGE);
    sayWaiting(designer, accepted, '分析中，任务已进入后台处理');
    return pollSetTask(designer, accepted);
  }
  if (submission.error) {
    updatePendingRequest(designer, request, { status: 'deferred' });
    designer.say(lostRequestMessage(request), 'idle');
  } else if (!stoppedWaiting)
    failSetRequest(designer, request, new UserRefusal(ANALYSIS_UNCONFIRMED_MESSAGE));
}

/** Asks the service to plan the set. The request is paid, so it is stored and read back before it is sent. */
export async function startSetAnalysis(designer: SetDesigner): Promise<void> {
  const { hasProduct, analysisCountOk, ratioOk } = setFormStatus(designer.state);
  if (!designer.isSignedIn) return designer.say('请先登录Orvanta');
  if (!hasProduct) return designer.say('未上传图片：请至少上传 1 张商品图', 'analysis_failed');
  if (!analysisCountOk || !ratioOk) return designer.say(SET_NOT_OFFERED_MESSAGE);
  // Clicks that go on when an analysis ends don't buy another one.
  if (isAfterPress(designer.analysedAt))
    return designer.say('分析刚刚完成；要再次分析，请停 3 秒再点', designer.state.phase);
  const refusal = guardOlderSetRequests(designer, 'analysis');
  if (refusal) return designer.say(refusal);

  const clientRequestId = makeClientRequestId('ecommerce-set-analyze', designer.session);
  const startedAt = surroundings.now();
  const request: EcommerceSetPendingRequest = {
    ...currentSetSpec(designer.state, 'analysis'),
    version: 1,
    ownerKey: designer.ownerKey,
    status: 'submitting',
    clientRequestId,
    businessMode: designer.businessMode,
    prompts: allPrompts(designer.state),
    startedAt,
    deadlineAt: startedAt + SET_TASK_WAIT_MS,
  };
  if (!writePendingSetRequest(request)) return designer.say(SET_NOT_STORED_MESSAGE, 'analysis_failed');
  designer.set({
    ...noCurrentSet,
    deleted: null,
    askedPhotos: withAskedPhotos(designer.state, clientRequestId),
    pending: request,
    submissionGuard: clientRequestId,
  });
  designer.isAwaited = beginWait();
  designer.say('提交中', 'submitting');
  announce('商品套图：正在分析');

  const isCurrent = designer.beginOperation();
  const sending = submit(designer, clientRequestId);
  // Not held while polling, so that a request with other settings can park this one.
  void withMinimumDuration(sending).then(() => designer.releaseGuard(clientRequestId));
  const submission = await sending;
  const { pending } = designer.state;
  if (isCurrent() && pending?.clientRequestId === clientRequestId)
    await follow(designer, pending, submission);
  else storeForLater(request, submission);
}
