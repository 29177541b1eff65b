/*
 * Sorts a task's status into running, in review, done or failed. Each predicate sends the status
 * through the same trimming and lower-casing, so the word lists need lower-case entries. The
 * predicates don't consult each other, so one status can match two of them.
 */
import { isTaskUnavailable } from './describeHttpError';

/** The service names a task's state in many ways. A word can be both done and failed: callers choose the order. */

const RUNNING_WORDS = new Set(
  '0 1 pending queued queue submitted submitting processing running generating in_progress waiting 排队中 生成中 处理中 提交中 等待恢复'.split(
    ' ',
  ),
);
const REVIEW_WORDS = new Set([
  'needs_review',
  'manual_review',
  'needs_reconcile',
  'awaiting_manual_review',
  'submit_outcome_unknown',
]);
const FAILED_WORDS = new Set(['-1', '3', '4', 'timeout', 'timed_out', 'timeout_refunded', 'expired']);

/**
 * Null and undefined become an empty string, but 0 stays '0' because `??` keeps it, and so counts
 * as running.
 */
const word = (status: unknown): string =>
  String(status ?? '')
    .trim()
    .toLowerCase();

export const isRunningStatus = (status: unknown): boolean => RUNNING_WORDS.has(word(status));

export const isReviewStatus = (status: unknown): boolean => REVIEW_WORDS.has(word(status));

export const isTaskDone = (status: unknown): boolean =>
  word(status) === '2' || /success|done|complete|完成|成功/.test(word(status));

/**
 * Number() gives NaN for a word, which fails the comparison. '500' therefore fails here by its
 * value, while '3' and '4' need the list.
 */
export const isTaskFailed = (status: unknown): boolean =>
  FAILED_WORDS.has(word(status)) ||
  Number(word(status)) >= 400 ||
  /fail|error|cancel|失败|取消|超时/.test(word(status)) ||
  isTaskUnavailable(word(status));
