/*
 * Derives the status, progress and message of each summary record from the records of its
 * requests. A refresh loads all records once, gathers the children of each summary, sorts them
 * into made, failed and open, and notes the resulting words on the summary. Open children are
 * reported first; only when none is left does it say failed, partly failed or done.
 */
import { isTaskDone, isTaskFailed } from '../../contracts/errors/taskStatusWords';
import type { GenerationTask } from './GenerationTask';
import { loadGenerationTasks } from './generationTaskStore';
import { TaskUnderway, type TaskWords } from './TaskUnderway';

/**
 * One press can send several requests, each with a record of its own (`details.parentRequestId`). The record of the
 * whole (`details.taskRole` "split_summary") sends nothing; what it says is made from theirs.
 */
function splitTaskWords(children: readonly GenerationTask[], expected: number): TaskWords {
  // Pictures that were generated but not saved count as made, and are kept out of `failed` so that
  // no child counts twice.
  const isSaveFailure = ({ status = '' }: GenerationTask) => /^保存.*失败$/.test(status);
  const made = children.filter((task) => isTaskDone(task.status) || isSaveFailure(task));
  const failed = children.filter((task) => isTaskFailed(task.status) && !isSaveFailure(task));
  const open = children.length - made.length - failed.length;
  if (open > 0) {
    const ended = children.length - open;
    const isWaiting = children.some(({ status }) => status === '等待恢复' || status === '正在恢复连接');
    // Failed children count as ended too. With none ended this is 55; with 2 of 4 it is 55 + 18 =
    // 73.
    const progress = Math.min(95, 55 + Math.round((ended / expected) * 35));
    if (!isWaiting) return { status: '生成中', progress, message: `已处理 ${ended}/${expected} 张` };
    const message =
      made.length > 0
        ? `已生成 ${made.length}/${expected} 张，其他任务正在处理`
        : `${open} 个任务正在恢复连接`;
    return { status: '等待恢复', progress, message };
  }
  if (made.length === 0) {
    const [first] = failed;
    // `sourceIndex` counts from zero, so 2 is shown as picture 3.
    const message = `图片 ${Number(first?.details?.sourceIndex ?? 0) + 1}：${first?.message ?? '生成失败，请稍后重试'}`;
    return { status: '提交失败', progress: 100, message };
  }
  const unsaved = made.find(isSaveFailure);
  // A missing picture outranks a failed save in the message.
  if (made.length < expected || unsaved) {
    const message =
      made.length < expected ? `部分失败：已生成 ${made.length}/${expected} 张` : unsaved?.message;
    return { status: '部分失败', progress: 100, message };
  }
  return { status: '已完成', progress: 100, message: `已自动保存 ${made.length} 张图片` };
}

/** Brings every such record up to date. */
export function refreshSplitTasks(): void {
  const tasks = loadGenerationTasks();
  for (const summary of tasks.filter(({ details }) => details?.taskRole === 'split_summary')) {
    const children = tasks.filter(
      ({ details }) => details?.parentRequestId === summary.id && !details.replaySourceTaskId,
    );
    // Without this, a summary with no children would be noted as failed, since nothing is open and
    // nothing made.
    if (children.length === 0) continue;
    const expected = Math.max(children.length, Number(summary.outputCount) || 0);
    new TaskUnderway(summary).note(splitTaskWords(children, expected));
  }
}
