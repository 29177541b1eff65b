import { isTaskFailed } from '../../../contracts/errors/taskStatusWords';
import { formatExactPoints, parsePointNumber, pointValueOrFallback } from '../../../contracts/values/points';
import { pointFromResponse, resultUrlsFromResponse, taskStatusFromResponse } from '../../api/taskReply';
import type { GenerationTask } from '../records/GenerationTask';
import { stageOf, type TaskStatus } from '../records/requestStage';
import { publicTaskFailureMessage } from '../records/taskDisplay';
import { type ShownSaveOutcome, savedPathDetails, saveOutcomeMessage } from './saveResults';

/** Keeps a failure that only the record holds, except a failed save, which is being retried now. */
const keptFailure = (task: GenerationTask, reply: unknown): TaskStatus | undefined =>
  !taskStatusFromResponse(reply, '') && stageOf(task) === 'failed' ? task.status : undefined;

function chargedPoints(task: GenerationTask, reply: unknown, results: number): string {
  const charged = pointFromResponse(reply, ['charged_points', 'chargedPoints']);
  if (task.page !== 'multi_image' || task.resultIndex === undefined || results < 2) return charged;
  // The task's price, shared by the records that have one of its pictures each.
  const whole = parsePointNumber(charged);
  return task.chargedPoints || (whole === null ? '' : formatExactPoints(whole / results));
}

/** The record changes for a task that ended without a result. If it succeeded, its results are only late. */
export function unrestoredTaskChanges(task: GenerationTask, reply: unknown): Partial<GenerationTask> {
  const failure = keptFailure(task, reply);
  if (failure) return { status: failure, progress: 100 };
  if (isTaskFailed(taskStatusFromResponse(reply, ''))) {
    return { status: '生成失败', progress: 100, message: publicTaskFailureMessage(reply) };
  }
  return task.taskId
    ? { status: '等待恢复', message: '结果同步中' }
    : { status: '生成失败', progress: 100, message: '服务端已完成，但未返回结果链接' };
}

/** The record changes after trying to save a finished task's results. */
export function restoredTaskChanges(
  task: GenerationTask,
  reply: unknown,
  outputDir: string,
  outcome: ShownSaveOutcome,
): Partial<GenerationTask> {
  const results = resultUrlsFromResponse(reply).length;
  return {
    ...restoredStatus(task, reply, results, outcome),
    progress: 100,
    resultImages: outcome.previewImages,
    outputDir,
    chargedPoints: pointValueOrFallback(chargedPoints(task, reply, results), task.chargedPoints ?? ''),
    details: { ...task.details, ...savedPathDetails(outputDir, outcome) },
  };
}

function restoredStatus(
  task: GenerationTask,
  reply: unknown,
  results: number,
  outcome: ShownSaveOutcome,
): Pick<GenerationTask, 'status' | 'message'> {
  const isVideo = task.page === 'video' || task.regenerateRequest?.payload.workspace === 'video';
  const saved = saveOutcomeMessage(outcome, isVideo ? '个结果' : '张图片');
  const failure = keptFailure(task, reply);
  if (failure) return { status: failure, message: `${task.message || failure}；${saved}` };
  if (isTaskFailed(taskStatusFromResponse(reply, ''))) {
    return { status: '生成失败', message: `${publicTaskFailureMessage(reply)}；${saved}` };
  }
  if (!outcome.complete)
    return { status: outcome.savedCount > 0 ? '保存部分失败' : '保存失败', message: saved };
  const isPartial =
    task.page === 'multi_image' &&
    task.taskId?.startsWith('image_') &&
    task.resultIndex === undefined &&
    results > 0 &&
    results < Number(task.outputCount);
  if (!isPartial) return { status: '已完成', message: saved };
  return { status: '部分完成', message: `已生成并保存 ${results}/${task.outputCount} 张` };
}
