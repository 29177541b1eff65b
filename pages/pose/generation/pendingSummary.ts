import { isTaskDone, isTaskFailed } from '../../../contracts/errors/taskStatusWords';
import type { GenerationTask } from '../../tasks/records/GenerationTask';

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

function counterOf(task: GenerationTask, sending: readonly string[]): keyof typeof COUNTERS | undefined {
  const { id, taskId, status = '' } = task;
  if (isUnsubmitted(task)) return sending.includes(id) ? 'waiting' : 'unsubmitted';
  if (status === '结果待核查') return 'review';
  if (/保存.*失败/.test(status)) return 'saveFailed';
  if (/确认|核对|核查|查询|恢复|停止等待/.test(status) || (!taskId && status !== '提交中'))
    return 'toConfirm';
  return isTaskDone(status) || isTaskFailed(status) ? undefined : 'processing';
}

export function pendingSummary(pending: readonly GenerationTask[], sending: readonly string[]): string {
  const counters = pending.map((task) => counterOf(task, sending));
  return Object.entries(COUNTERS)
    .flatMap(([name, text]) => {
      const { length } = counters.filter((counter) => counter === name);
      return length > 0 ? text(length) : [];
    })
    .join(' · ');
}
