import { recordText } from '../../../contracts/values/fieldText';
import { isSuccessCode } from '../../../contracts/values/isSuccessCode';
import { normalizeTaskKey } from '../../../contracts/values/normalizeTaskKey';
import { asPlainObject, type PlainRecord } from '../../../contracts/values/records';
import { isGatewayReply, taskIdFromResponse, taskStatusFromResponse } from '../../api/taskReply';

/** Readers for replies about image sets. They accept any shape and never throw. */

export const STATUS_FIELDS = ['status', 'state', 'task_status', 'taskStatus'];
const TASK_ERROR_FIELDS = ['error_message', 'errorMessage'];
const ERROR_FIELDS = [...TASK_ERROR_FIELDS, 'message', 'msg', 'detail', 'reason', 'error'];

const FINISHED_WORDS = /^(?:succeeded|success|completed?|done|partial_failed|partial_success)$|成功|已完成/;
const FAILED_WORDS = /^(?:failed|failure|error|cancell?ed)$|失败|错误|取消/;

export const isFinishedStatusWord = (word: string): boolean => FINISHED_WORDS.test(normalizeTaskKey(word));
export const isFailedStatusWord = (word: string): boolean => FAILED_WORDS.test(normalizeTaskKey(word));

/** The innermost record comes first. */
function replyCandidateRecords(reply: unknown): PlainRecord[] {
  const top = asPlainObject(reply);
  return [asPlainObject(top.data).result, top.result, top.data, top].map(asPlainObject);
}

const replyText = (reply: unknown, fields: readonly string[]): string =>
  replyCandidateRecords(reply)
    .map((candidate) => recordText(candidate, fields))
    .find(Boolean) ?? '';

export const replyErrorMessage = (reply: unknown, fallback = '操作失败，请稍后重试'): string =>
  replyText(reply, ERROR_FIELDS) || fallback;

export const setTaskStatusOf = (reply: unknown): string =>
  replyText(reply, STATUS_FIELDS) || taskStatusFromResponse(reply);

export const setTaskIdOf = (reply: unknown): string =>
  taskIdFromResponse(reply) || replyText(reply, ['task_id', 'taskId']);

export const analysisIdOf = (reply: unknown): string => replyText(reply, ['analysis_id', 'analysisId']);

export function replyItemsOf(reply: unknown): PlainRecord[] {
  const lists = replyCandidateRecords(reply).map(({ items }) => items);
  return lists.find(Array.isArray)?.map(asPlainObject) ?? [];
}

/** Unlike the other fields, the outermost one counts first. */
export function setChargedPointsOf(reply: unknown): string {
  const [dataResult, result, data, top] = replyCandidateRecords(reply);
  const amounts = [top, data, result, dataResult].map((candidate) =>
    recordText(candidate, ['charged_points', 'chargedPoints']),
  );
  return amounts.find(Boolean) ?? '';
}

export const isFailedSetReply = (reply: unknown): boolean =>
  replyCandidateRecords(reply).some(({ success }) => success === false) ||
  isFailedStatusWord(setTaskStatusOf(reply));

/**
 * The service refuses the query itself, or a gateway answers, with status 200: the reply says nothing about the task. An
 * analysis that has ended needn't name its task, but has prompts or an error message.
 */
export const isRefusedSetQuery = (reply: unknown): boolean =>
  (!isSuccessCode(asPlainObject(reply).code) ||
    isFailedSetReply(reply) ||
    (isGatewayReply(reply) && replyItemsOf(reply).length === 0)) &&
  !setTaskIdOf(reply) &&
  !replyText(reply, TASK_ERROR_FIELDS);

export function isTerminalSetReply(reply: unknown): boolean {
  const status = setTaskStatusOf(reply);
  return isFinishedStatusWord(status) || isFailedStatusWord(status);
}

/** An analysis has finished once its prompts are there, whatever its status says. */
export const hasAnalysisResult = (reply: unknown): boolean =>
  analysisIdOf(reply) !== '' && replyItemsOf(reply).length > 0;
