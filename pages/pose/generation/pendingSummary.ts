import { isTaskDone, isTaskFailed } from '../../../contracts/errors/taskStatusWords';
import type { GenerationTask } from '../../tasks/records/GenerationTask';

export const isUnsubmitted = ({ taskId, generationSubmissionState: state }: GenerationTask): boolean =>
  !taskId && (state === 'unconfirmed' || state === 'quote_changed');

const COUNTERS = ['等待后台提交', '尚未提交', '任务正在处理', '待确认', '保存失败', '需人工核查'] as const;

function counterOf(task: GenerationTask, sending: readonly string[]): (typeof COUNTERS)[number] | undefined {
  const { id, taskId, status = '' } = task;
  if (isUnsubmitted(task)) return sending.includes(id) ? '等待后台提交' : '尚未提交';
  if (status === '结果待核查') return '需人工核查';
  if (/保存.*失败/.test(status)) return '保存失败';
  if (/确认|核对|核查|查询|恢复|停止等待/.test(status) || (!taskId && status !== '提交中')) return '待确认';
  return isTaskDone(status) || isTaskFailed(status) ? undefined : '任务正在处理';
}

export function pendingSummary(pending: readonly GenerationTask[], sending: readonly string[]): string {
  const counters = pending.map((task) => counterOf(task, sending));
  return COUNTERS.flatMap((name) => {
    const { length } = counters.filter((counter) => counter === name);
    return length > 0 ? `${length} 个${name}` : [];
  }).join(' · ');
}
