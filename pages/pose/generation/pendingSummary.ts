/*
 * Turns the pending tasks into one line of counts, its parts joined by a middle dot. A task falls
 * under at most one counter, and counters without tasks are left out. The parts follow the order
 * of the COUNTERS keys, not that of the tasks.
 */
import { cardState } from '../../tasks/cards/cardState';
import { type GenerationTask, isUnfinished } from '../../tasks/records/GenerationTask';
import { isAt } from '../../tasks/records/requestStage';

export const isUnsubmitted = ({ taskId, generationSubmissionState: state }: GenerationTask): boolean =>
  !taskId && (state === 'unconfirmed' || state === 'quote_changed');

const COUNTERS = {
  waiting: (count: number) => `${count} 个等待后台提交`,
  unsubmitted: (count: number) => `${count} 个尚未提交`,
  processing: (count: number) => `${count} 个任务正在处理`,
  toConfirm: (count: number) => `${count} 个待确认`,
  saveFailed: (count: number) => `${count} 个保存失败`,
  review: (count: number) => `${count} 个需人工核查`,
};

/**
 * The order of the checks decides for a task that meets several: an unsubmitted one never counts
 * as needing review, whatever its stage. Undefined leaves the task out of the line.
 */
function counterOf(task: GenerationTask, sending: readonly string[]): keyof typeof COUNTERS | undefined {
  if (isUnsubmitted(task)) return sending.includes(task.id) ? 'waiting' : 'unsubmitted';
  if (isAt(task, 'review')) return 'review';
  if (isAt(task, 'unsaved')) return 'saveFailed';
  if (!isUnfinished(task)) return undefined;
  return cardState(task).step === 'checking' ? 'toConfirm' : 'processing';
}

export function pendingSummary(pending: readonly GenerationTask[], sending: readonly string[]): string {
  const counters = pending.map((task) => counterOf(task, sending));
  // Two processing tasks and one unsaved give "2 个任务正在处理 · 1 个保存失败"; no pending tasks give an
  // empty string.
  return Object.entries(COUNTERS)
    .flatMap(([name, text]) => {
      const { length } = counters.filter((counter) => counter === name);
      return length > 0 ? text(length) : [];
    })
    .join(' · ');
}
