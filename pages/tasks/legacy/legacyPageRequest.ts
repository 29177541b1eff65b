import { UserRefusal } from '../../../contracts/errors/customerMessage';
import { failureMessage } from '../../../contracts/errors/failureMessage';
import { isTaskFailed } from '../../../contracts/errors/taskStatusWords';
import { generationV2QueryPath } from '../../../contracts/generation-v2/taskReceipts';
import type { PlainRecord } from '../../../contracts/values/records';
import type { ApiClient } from '../../api/ApiClient';
import { outputFolderRefusal } from '../../api/outputFolders';
import { taskIdFromResponse, taskStatusFromResponse } from '../../api/taskReply';
import type { GenerationTask, RegenerateRequest } from '../records/GenerationTask';
import { pageHistory, storedTask } from '../records/generationTaskStore';
import { whileOrdered } from '../records/orderedPictures';
import { withRound } from '../records/pictureState';
import { type TaskTexts, TaskUnderway } from '../records/TaskUnderway';
import { type FollowOptions, followTask, pointsOf } from './followTask';
import { defaultTexts } from './legacyPageTexts';
import { resultsOfTask } from './resultsOfTask';
import { type SendOutcome, sendStoredRequest } from './sendStoredRequest';
import type { LegacyPageOutcome } from './settleLegacyTask';

/**
 * The flow of every legacy image request, from the click to the saved files. The request is sent at most once, its
 * pictures are saved once, and its record always holds its state:
 *
 *   const id = makeClientRequestId(`${businessMode}-white`);
 *   const { answered, ended } = submitLegacyPageRequest({
 *     api,
 *     task: { id, businessMode, page: 'white', workspace: '白底图', outputDir, status: '上传商品图', progress: 15 },
 *     files: { baseName: `${productName}_白底图` },
 *     async prepare(say) {
 *       const urls = await uploadFiles(api, [file], 'product');
 *       say({ status: '提交白底图任务', progress: 40, message: '正在提交任务' });
 *       return whiteBackgroundBody({ client_request_id: id, urls });
 *     },
 *     words: { saved: () => ({ message: '已自动保存白底图' }) },
 *   });
 *   await answered; // the form is free again
 *   await ended;    // files, a failure, or left to the recovery
 *
 * The page shows the stored record and needs no state of its own for it.
 */
export interface LegacyPageRequest extends LegacyPageRoute {
  /** The initial record; it is shown at once. */
  task: GenerationTask;
  /** File naming. Stored with the record, so recovery uses it after a restart. */
  files?: GenerationTask['resultFiles'];
  /** Uploads what the request needs, and makes its body. When it fails, nothing is sent. */
  prepare(say: (changes: Partial<GenerationTask>) => void): PlainRecord | Promise<PlainRecord>;
  submitMethod?: RegenerateRequest['submitMethod'];
  /** Whether the service may queue the request, see `submitGeneration`. */
  imageAdmission?: boolean;
  /** For a batch: limits how many prepare and send at a time, while all of them are shown. */
  inTurn?<Result>(step: () => Promise<Result>): Promise<Result>;
}

export type LegacyPageRoute = Omit<FollowOptions, 'api' | 'byPage'> & { api: LegacyPageApi };

export type LegacyPageApi = Pick<
  ApiClient,
  | 'queryTask'
  | 'submitGeneration'
  | 'submitDetailGeneration'
  | 'submitProductMainFast'
  | 'submitWhiteBgGpt'
  | 'submitGenerationV2'
>;

/** Neither promise rejects: failures are in the outcome. */
export interface LegacyPageSubmission {
  /** The service has answered, or nothing was sent. */
  answered: Promise<LegacyPageOutcome>;
  ended: Promise<LegacyPageOutcome>;
}

export function submitLegacyPageRequest(request: LegacyPageRequest): LegacyPageSubmission {
  const { files, inTurn = (step) => step() } = request;
  const { page, businessMode } = request.task;
  const task = page ? withRound(request.task, pageHistory(page, businessMode)) : request.task;
  const underway = new TaskUnderway({
    ...task,
    resultFiles: files ?? task.resultFiles,
    // Of an earlier attempt.
    chargedPoints: undefined,
    generationSubmissionState: 'unconfirmed',
  });
  if (wasSent(storedTask(task.id)) || !underway.claim()) {
    const outcome = Promise.resolve({
      step: 'waiting',
      message: '这份任务正在处理，结果会自动更新',
    } as const);
    return { answered: outcome, ended: outcome };
  }
  const order = () => {
    underway.store();
    return inTurn(() => send(underway, request));
  };
  const { pictureKey } = task.details ?? {};
  const sending = page && pictureKey ? whileOrdered([page, businessMode], [pictureKey], order) : order();
  const ended = sending.then(({ outcome, reply }) =>
    outcome.step === 'accepted' ? followTask(underway, { ...request, byPage: true }, reply) : outcome,
  );
  return {
    answered: sending.then(({ outcome }) => outcome),
    ended: ended.finally(() => underway.release()),
  };
}

/** Resumes polling an accepted, unclaimed request when its page is opened again. */
export async function followLegacyPageTask(
  road: LegacyPageRoute,
  task: GenerationTask,
): Promise<LegacyPageOutcome> {
  const underway = new TaskUnderway(task);
  if (!task.taskId || !underway.claim()) return { step: 'waiting', message: task.message ?? '' };
  try {
    return await followTask(underway, { ...road, byPage: true });
  } finally {
    underway.release();
  }
}

const wasSent = (task?: GenerationTask): boolean =>
  Boolean(task?.taskId) ||
  task?.generationSubmissionState === 'unknown' ||
  task?.generationSubmissionState === 'support_required';

/** The only place that chooses the paid call of a request. */
export function sendBy(
  { api, submitMethod, imageAdmission }: Pick<LegacyPageRequest, 'api' | 'submitMethod' | 'imageAdmission'>,
  body: PlainRecord,
  beforeSend: () => void,
): Promise<unknown> {
  if (submitMethod === 'detail') return api.submitDetailGeneration(body, beforeSend);
  if (submitMethod === 'product_fast') return api.submitProductMainFast(body, beforeSend);
  if (submitMethod === 'white_bg') return api.submitWhiteBgGpt(body, beforeSend);
  if (submitMethod === 'generation-v2') return api.submitGenerationV2(body, beforeSend);
  return api.submitGeneration(body, beforeSend, { imageAdmission });
}

async function send(
  underway: TaskUnderway,
  request: LegacyPageRequest,
): Promise<{ outcome: LegacyPageOutcome; reply?: unknown }> {
  const words = { ...defaultTexts, ...request.words };
  const end = (step: LegacyPageOutcome['step'], texts: TaskTexts, more: Partial<GenerationTask> = {}) => {
    const said = { ...texts, ...more };
    underway.note(said);
    return { outcome: { step, message: said.message ?? '', reason: said.reason } };
  };
  const sent = await prepareAndSend(underway, request);
  const refused = (error: unknown): Partial<GenerationTask> => {
    const { text, reason } = failureMessage(error);
    const changes = { reason, generationSubmissionState: undefined, chargedPoints: '0' };
    return { ...words.refused(text, error), ...changes };
  };
  if (sent.kind === 'left') {
    if (sent.refusal) underway.noteRefusalAfterSignOut(refused(sent.refusal));
    return { outcome: { step: 'left', message: '' } };
  }
  if (sent.kind === 'unknown') return end('waiting', words.unconfirmed(sent.error));
  if (sent.kind === 'refused') return end('failed', refused(sent.error));

  const { reply } = sent;
  const taskId = taskIdFromResponse(reply);
  const points = pointsOf(reply, underway.task);
  if (taskId) {
    const route = underway.task.generationRoute && { generationQueryPath: generationV2QueryPath(taskId) };
    const named = { ...points, ...route, taskId, generationSubmissionState: undefined };
    const { outcome } = end('accepted', words.accepted(taskId), named);
    underway.claim();
    return { outcome, reply };
  }
  const hasEnded =
    resultsOfTask(underway.task, reply).length > 0 || isTaskFailed(taskStatusFromResponse(reply, ''));
  if (!hasEnded) return end('waiting', words.unconfirmed(), points);
  return { ...end('accepted', { message: '服务端已接收任务' }, points), reply };
}

async function prepareAndSend(underway: TaskUnderway, request: LegacyPageRequest): Promise<SendOutcome> {
  const { submitMethod = 'generation', words } = request;
  const { outputDir, details } = underway.task;
  try {
    // A replay has no form in which to correct its folder; the host resolves it under the default root.
    const refusal = details?.replaySourceTaskId ? '' : outputFolderRefusal(outputDir);
    if (refusal) throw new UserRefusal(refusal);
    const payload = await request.prepare((changes) => underway.note(changes));
    const post = (beforeSend: () => void) => sendBy(request, payload, beforeSend);
    const { notStored } = { ...defaultTexts, ...words };
    return await sendStoredRequest(underway, { submitMethod, payload }, post, notStored);
  } catch (error) {
    return underway.isCurrent() ? { kind: 'refused', error } : { kind: 'left' };
  }
}
