import { UserRefusal } from '../../../contracts/errors/customerMessage';
import { failureMessage } from '../../../contracts/errors/failureMessage';
import { isTaskDone, isTaskFailed } from '../../../contracts/errors/taskStatusWords';
import { recordText } from '../../../contracts/values/fieldText';
import { isLocalPreviewAsset } from '../../../contracts/values/localReferences';
import { formatExactPoints, parsePointNumber } from '../../../contracts/values/points';
import { asPlainObject, type PlainRecord, record } from '../../../contracts/values/records';
import { announceQuotaChange } from '../../api/quotaChange';
import { isSubmissionUnknownReceipt, pointFromResponse, taskStatusFromResponse } from '../../api/taskReply';
import { type Message, type MessageReason, noMessage } from '../../ui/Tone';
import { type GenerationTask, isLegacyMultiImageTask, isUnsaved } from '../records/GenerationTask';
import { asRecorded } from '../records/recordMessage';
import { RESULT_LOST, stageOf } from '../records/requestStage';
import type { TaskTexts, TaskUnderway } from '../records/TaskUnderway';
import { claimTaskSave } from '../records/taskClaims';
import { publicTaskFailureMessage } from '../records/taskDisplay';
import { detailsAfterTry, meansSourceLost } from '../saving/detailsAfterTry';
import { type PreparedImages, saveOutcomeMessage } from '../saving/saveResults';
import { resultBaseName, saveTaskResults } from '../saving/saveTaskResults';
import { storedTaskImages } from '../saving/sliceResults';
import { defaultTexts, type LegacyPageTexts } from './legacyPageTexts';
import { settlementPointsFromResponse } from './pollTaskStatus';
import { resultsOfTask } from './resultsOfTask';

/** A request's state after one phase. Its record holds the same state in the page's texts. */
export interface LegacyPageOutcome {
  /**
   * - `accepted`: the task is running.
   * - `saved`, `unsaved`: the pictures are generated, and all or not all of them are saved.
   * - `failed`: no result; the user may try again.
   * - `waiting`: recovery takes over, and the request must not be sent again.
   * - `review`: the outcome needs manual review.
   * - `left`: another account has signed in.
   */
  step: 'accepted' | 'saved' | 'unsaved' | 'failed' | 'waiting' | 'review' | 'left';
  /** For the page's status line. Also set when storage was too full for the record. */
  message: string;
  /** Of the message. */
  reason?: MessageReason;
}

/** Why a press has sent nothing. One refused request among others is reported by its own card. */
export function refusalOfAll(outcomes: readonly LegacyPageOutcome[]): Message {
  const [first] = outcomes;
  if (!first || outcomes.some(({ step }) => step !== 'failed')) return noMessage;
  return { text: first.message, tone: 'error', reason: first.reason, isAnnounced: true };
}

export interface SettleOptions {
  words?: Partial<LegacyPageTexts>;
  /** The pictures of the last reply, where they aren't simply what the stored request asked for. */
  pictures?(reply: unknown, task: GenerationTask): PreparedImages | Promise<PreparedImages>;
  /** Any other number of results needs manual review. */
  expectedResults?: number;
  /** Set when the page itself polls the request: the files get the page's names. */
  byPage?: boolean;
  /** A manual save: runs now, writes all pictures anew, and takes those that a failed task has brought. */
  byUser?: boolean;
  /** The record's own folder without one. */
  outputDir?: string;
}

/** These models charge per picture, so the partial results of a failed task are saved. */
const keepsPart = ({ page, selectedClientModel }: GenerationTask): boolean =>
  page === 'multi_image' && (selectedClientModel === 'image_gpt' || selectedClientModel === 'image_vessa2_5');

/** The files of a finished request are written once more. */
const isCopy = (task: GenerationTask, { byUser = false }: SettleOptions): boolean =>
  byUser && stageOf(task) === 'saved';

function hasFailed(reply: unknown): boolean {
  const status = taskStatusFromResponse(reply);
  return isTaskFailed(status) && !isTaskDone(status);
}

/** A reply that names another task or request may hold somebody else's pictures. */
function isAboutTask(reply: unknown, { id, taskId, regenerateRequest }: GenerationTask): boolean {
  const levels = [asPlainObject(reply), asPlainObject(asPlainObject(reply).data)];
  const names = (own: string, ...fields: string[]) =>
    levels.every((level) => [own, ''].includes(recordText(level, fields)));
  // A record of one picture of several has an id of its own.
  const sentId = recordText(regenerateRequest?.payload, ['client_request_id'], id);
  return (
    (!taskId || names(taskId, 'task_id', 'taskId')) && names(sentId, 'client_request_id', 'clientRequestId')
  );
}

/** Empty while the reply has no amount, or conflicting ones. */
function chargeOf(task: GenerationTask, reply: unknown): string {
  if (!isAboutTask(reply, task)) return '';
  const settled = settlementPointsFromResponse(reply, task);
  const charge = settled
    ? (settled.points ?? '')
    : pointFromResponse(reply, ['charged_points', 'chargedPoints']);
  const points = parsePointNumber(charge);
  const { length: count } = resultsOfTask(task, reply);
  if (task.page !== 'multi_image' || task.resultIndex === undefined || count < 2 || points === null) {
    return charge;
  }
  // The task's price, shared by the records that have one of its pictures each.
  return task.chargedPoints || formatExactPoints(points / count);
}

interface End extends TaskTexts {
  step: LegacyPageOutcome['step'];
  /** Further fields for the record. */
  facts?: Partial<GenerationTask>;
}

const neverDelivered: End = {
  step: 'failed',
  status: '生成失败',
  progress: 100,
  message: '服务端已完成，但未返回结果链接',
  facts: { generationSubmissionState: undefined },
};

/** The end of a request without pictures; nothing when it has some. */
function endWithoutPictures(
  task: GenerationTask,
  reply: unknown,
  results: string[],
  options: SettleOptions,
): End | null {
  const texts = { ...defaultTexts, ...options.words };
  const notYet: End = { step: 'waiting', status: '等待恢复', message: texts.noResultYet };
  if (!isAboutTask(reply, task)) return notYet;
  if (isSubmissionUnknownReceipt(reply, task.taskId ?? '', task.id)) {
    const message = '原任务已保留，结果待确认，请勿重复生成';
    const facts = { generationSubmissionState: 'support_required' } as const;
    return { step: 'review', status: '任务回执待核对', message, facts };
  }
  if (hasFailed(reply) && !(results.length > 0 && (options.byUser || keepsPart(task)))) {
    const words = texts.failed(publicTaskFailureMessage(reply));
    return { step: 'failed', ...words, facts: { generationSubmissionState: undefined } };
  }
  const { expectedResults: expected = results.length } = options;
  if (results.length !== expected) {
    const message = `新任务返回 ${results.length} 张结果，期望 ${expected} 张；请核查任务`;
    const facts: End['facts'] = {
      generationSubmissionState: 'unknown',
      generationOriginalResultImages: results,
    };
    return { step: 'review', status: '结果待核查', progress: 100, message, facts };
  }
  if (results.length > 0) return null;
  const isLost = detailsAfterTry(task, true)[RESULT_LOST];
  return isLost ? neverDelivered : notYet;
}

/**
 * Settles a request from its final reply: records a readable failure or saves the pictures. Pages and recovery
 * settle every legacy image request here.
 */
export async function settleLegacyTask(
  underway: TaskUnderway,
  reply: unknown,
  options: SettleOptions = {},
): Promise<LegacyPageOutcome> {
  const { task } = underway;
  const chargedPoints = chargeOf(task, reply) || task.chargedPoints;
  const named = resultsOfTask(task, reply);
  // The service may drop their addresses before they could be saved.
  const results = named.length > 0 ? named : (task.generationOriginalResultImages ?? []);
  const end = endWithoutPictures(task, reply, results, options);
  if (end) {
    const { step, facts, ...words } = end;
    underway.note({ ...words, chargedPoints, ...facts });
    // The advance charge has been refunded.
    if (step === 'failed') announceQuotaChange();
    return { step, message: words.message ?? '' };
  }
  // So has a part of it, for the pictures that failed.
  if (results.length < Number(task.outputCount) && !isUnsaved(task)) announceQuotaChange();
  const release = claimTaskSave(task.storageAccountScope ?? '', task);
  if (!release) return { step: 'waiting', message: task.message ?? '' };
  underway.followUser();
  try {
    const own = record(asPlainObject(reply).data) ?? asPlainObject(reply);
    const charge = { charged_points: chargedPoints, chargedPoints };
    const status = hasFailed(reply) && !keepsPart(task) ? 3 : 2;
    const receipt = { data: { ...own, ...charge, status, result_urls: results } };
    return await savePictures(underway, receipt, { ...options, chargedPoints, results });
  } catch (error) {
    // The pictures are at the service, and paid for: this is no failed request.
    const said = asRecorded(failureMessage(error));
    if (!isCopy(task, options)) {
      const details = detailsAfterTry(underway.task, meansSourceLost(said.reason));
      underway.note({ ...(!isUnsaved(task) && { status: '保存失败', progress: 100, ...said }), details });
    }
    return { step: 'unsaved', ...said };
  } finally {
    release();
  }
}

async function savePictures(
  underway: TaskUnderway,
  receipt: PlainRecord,
  options: SettleOptions & { chargedPoints?: string; results: string[] },
): Promise<LegacyPageOutcome> {
  const { task } = underway;
  const { chargedPoints, results, byPage, byUser, outputDir } = options;
  const { pictures = (reply, of) => storedTaskImages(of, reply) } = options;
  const words = { ...defaultTexts, ...options.words };
  // A retry uses the tiles of the last try.
  const images: PreparedImages = task.generationPreparedResultImages ?? (await pictures(receipt, task));
  if (images.length === 0) throw new UserRefusal('结果同步中');
  const settlement = { legacyImageSettlement: chargedPoints ? 'confirmed' : 'pending' };
  const notice = images.processingNotice;
  underway.note({
    // A retried save keeps its status and previews until it makes progress, and a copy changes neither.
    ...(isUnsaved(task) || isCopy(task, options)
      ? {}
      : { ...words.saving(images.length), resultImages: images }),
    chargedPoints,
    generationOriginalResultImages: results,
    generationPreparedResultImages: images.every(isLocalPreviewAsset) ? images : undefined,
    details: {
      ...task.details,
      ...(isLegacyMultiImageTask(task) && settlement),
      ...(notice && { 裁切提示: notice }),
    },
  });
  const outcome = await saveTaskResults(underway.task, receipt, images, {
    byUser,
    outputDir,
    baseName: byPage || task.page === 'video' ? undefined : `${resultBaseName(task)}_recovered`,
    words: (end) => ({ generationSubmissionState: undefined, ...words.saved?.(end) }),
  });
  if (!outcome) return { step: 'left', message: '' };
  const message = words.saved?.(outcome).message ?? saveOutcomeMessage(outcome, '张图片');
  return { step: outcome.complete ? 'saved' : 'unsaved', message };
}
