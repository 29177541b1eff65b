import { apiErrorStatus } from '../../../contracts/errors/ApiRequestError';
import { withoutFullStop } from '../../../contracts/errors/failureMessage';
import { generationV2ErrorCode, generationV2QueryPath } from '../../../contracts/generation-v2/taskReceipts';
import { paidCalls } from '../../../contracts/values/paidCalls';
import { surroundings } from '../../base/surroundings';
import type { MessageReason } from '../../ui/Tone';
import { isAt, NEVER_ARRIVED } from '../records/requestStage';
import { applyTaskReceipt, reportEnd, settledEnd } from './applyTaskReceipt';
import type { ImageRequestContext } from './ImageRequestContext';
import { lookupAnswer } from './lookupAnswer';
import { type PendingImageRequest, REFUSAL, REFUSAL_REASON, REFUSED_FOR_GOOD } from './PendingImageRequest';
import type { TaskLifecycleEvent } from './TaskLifecycleEvent';

/** Looks up or queries a request that may have been sent. Never submits. */
export async function recoverImageRequest(
  context: ImageRequestContext,
  id: string,
): Promise<TaskLifecycleEvent> {
  const entry = context.list.get(id);
  if (entry.taskId) return queryTask(context, entry, entry.taskId);
  return entry.generationSubmissionState === 'rejected' ? dismiss(context, entry) : lookUp(context, entry);
}

async function queryTask(
  context: ImageRequestContext,
  entry: PendingImageRequest,
  taskId: string,
): Promise<TaskLifecycleEvent> {
  const { api, list, report } = context;
  const end = settledEnd(entry);
  // When the pictures could not be downloaded, the service may have new URLs for them.
  const isSourceLost = isAt(entry, 'unsaved') && !entry.generationPreparedResultImages;
  if (end && !isSourceLost) return reportEnd(context, entry, end);
  try {
    const reply = await api.queryTask(taskId, 'v2', entry.selectedClientModel);
    return applyTaskReceipt(context, entry.id, reply);
  } catch (error) {
    const stored = list.get(entry.id);
    if (end) return reportEnd(context, stored, end);
    if (generationV2ErrorCode(error) === 'TASK_PROTOCOL_UNVERIFIED') {
      const message = context.texts?.unverified ?? '原任务回执暂不可用，系统将继续查询；不会重复生成';
      const details = { ...stored.details, generationProtocolError: 'TASK_PROTOCOL_UNVERIFIED' };
      return report('query_paused', list.update(entry.id, { message, details }), message);
    }
    return report('query_paused', stored, taskQueryFailureText(error));
  }
}

function taskQueryFailureText(error: unknown): string {
  const status = apiErrorStatus(error) ?? 0;
  return status >= 400 ? `原任务查询暂时失败（${status}），稍后自动恢复` : '原任务查询连接中断，稍后自动恢复';
}

const LOOKUP_WORDS: Record<string, string> = {
  accepting: '原请求仍在受理中，稍后自动查询；不会重复提交',
  incomplete: '原请求查询回执不完整；记录已保留，不会重新提交',
  inconsistent: '原请求查询状态不一致；记录已保留，不会重新提交',
  noRoute: '服务器暂不能按原请求查找；记录已保留，不会重新提交',
  failed: '原请求查询暂时失败；记录已保留，不会重新提交',
};

/** A missing request is looked up for this long, in case that the service lists it late. */
const GIVEN_UP_AFTER_MS = 60 * 60_000;

/** Key in `details` for a request that `stageOf` calls missing. */
const EVIDENCE = 'legacyLookupEvidence';

function noteMissing(
  context: ImageRequestContext,
  entry: PendingImageRequest,
  askedAt: number,
): TaskLifecycleEvent {
  const { list, report } = context;
  const { id, details, updatedAt = '' } = entry;
  const waited = askedAt - (Date.parse(updatedAt) || 0);
  // The clock was set back: the wait restarts.
  if (Date.parse(updatedAt) > surroundings.now()) list.update(id, {});
  if (details?.[EVIDENCE]) {
    if (waited < GIVEN_UP_AFTER_MS) return report('unknown', entry, NEVER_ARRIVED);
    // The picture can have been ordered again since, so only the card says so.
    return dismiss(context, list.update(id, { ...REFUSED, message: NEVER_ARRIVED }), '');
  }
  // A lookup can overtake its request.
  if (waited < paidCalls.vessa35.lostAfterMs)
    return report('unknown', recovering(entry), LOOKUP_WORDS.accepting);
  const missing = { ...recovering(entry), details: { ...details, [EVIDENCE]: 'not_found' } };
  return report('unknown', list.update(id, missing), NEVER_ARRIVED);
}

/** A client that was closed while it sent the request has left another status. */
const recovering = (entry: PendingImageRequest): PendingImageRequest => ({ ...entry, status: '等待恢复' });

const REFUSED = {
  generationSubmissionState: 'rejected',
  status: '生成失败',
  progress: 0,
  chargedPoints: '0',
} as const;

/** What the record says of a request whose task was found. */
export const FOUND_AGAIN = { status: '正在恢复连接', message: '已找到原任务，正在继续查询结果' } as const;

/** Without a task id, the task can be found only by the request id. */
async function lookUp(
  context: ImageRequestContext,
  { id }: PendingImageRequest,
): Promise<TaskLifecycleEvent> {
  const { api, list, report } = context;
  // The answer may come much later: the computer can sleep meanwhile.
  const askedAt = surroundings.now();
  const found = await api.lookupGenerationV2Request(id).then(
    (reply) => lookupAnswer(reply, id),
    (error) => (apiErrorStatus(error) === 404 ? 'noRoute' : 'failed'),
  );
  const entry = list.get(id);
  // An ended login leaves no trace at the service.
  const isRefused = found === 'not_found' && entry.details?.[REFUSED_FOR_GOOD];
  const answer = isRefused ? { taskId: null } : found;
  if (answer === 'not_found') return noteMissing(context, entry, askedAt);
  if (typeof answer === 'string') {
    const isListed = answer === 'accepting' && entry.details?.[EVIDENCE];
    const open = isListed ? list.update(id, { details: { ...entry.details, [EVIDENCE]: '' } }) : entry;
    return report('unknown', recovering(open), LOOKUP_WORDS[answer]);
  }
  if (answer.taskId) {
    const { taskId } = answer;
    const found = list.update(id, {
      ...FOUND_AGAIN,
      taskId,
      generationQueryPath: generationV2QueryPath(taskId),
    });
    // Report the task id synchronously, so it is claimed before recovery can pick it up.
    report('accepted', found);
    return queryTask(context, found, taskId);
  }
  const refusal = withoutFullStop(entry.details?.[REFUSAL] ?? '');
  const rejected = context.texts?.rejected ?? '服务端确认请求未受理、未扣点；可重新发起任务';
  const refused = list.update(id, {
    ...REFUSED,
    message: `${refusal ? `${refusal}。` : ''}${rejected}`,
    reason: entry.details?.[REFUSAL_REASON] as MessageReason | undefined,
  });
  return dismiss(context, refused);
}

/** The service accepted nothing, so the form may make a new request. */
function dismiss(
  { list, report }: ImageRequestContext,
  entry: PendingImageRequest,
  said = entry.message,
): TaskLifecycleEvent {
  const { status = '生成失败', message = '' } = entry;
  list.drop([entry], status, message, 'server-rejected');
  return report('rejected', entry, said);
}
