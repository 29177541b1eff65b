/*
 * Works out how a task's record changes after a try to save its results; the caller gets a partial
 * record to merge. The status is settled by the first case that fits: a failure that only the
 * record knows, a failure in the reply, an incomplete save, a partial delivery, else success. Both
 * failure cases keep their cause and add how the save went.
 */
import { withoutFullStop } from '../../../contracts/errors/failureMessage';
import { isTaskFailed } from '../../../contracts/errors/taskStatusWords';
import { pointValueOrFallback } from '../../../contracts/values/points';
import { pointFromResponse, resultUrlsFromResponse, taskStatusFromResponse } from '../../api/taskReply';
import type { GenerationTask } from '../records/GenerationTask';
import { stageOf, type TaskStatus } from '../records/requestStage';
import { publicTaskFailureMessage } from '../records/taskDisplay';
import { type ShownSaveOutcome, savedPathDetails, saveOutcomeMessage } from './saveResults';

/** Keeps a failure that only the record holds, except a failed save, which is being retried now. */
const keptFailure = (task: GenerationTask, reply: unknown): TaskStatus | undefined =>
  !taskStatusFromResponse(reply, '') && stageOf(task) === 'failed' ? task.status : undefined;

/** What an earlier save has added to the message of a failed request. */
const EARLIER_SAVE = /；(?:已自动保存|本地保存(?:部分)?失败).*$/;

/** The record changes after trying to save a finished task's results. */
export function restoredTaskChanges(
  task: GenerationTask,
  reply: unknown,
  outputDir: string,
  outcome: ShownSaveOutcome,
): Partial<GenerationTask> {
  // Counts the addresses in the reply, not the files written.
  const results = resultUrlsFromResponse(reply).length;
  return {
    ...restoredStatus(task, reply, results, outcome),
    progress: 100,
    resultImages: outcome.previewImages,
    ...(outcome.complete && { generationPreparedResultImages: undefined }),
    outputDir,
    chargedPoints: pointValueOrFallback(
      pointFromResponse(reply, ['charged_points', 'chargedPoints']),
      task.chargedPoints ?? '',
    ),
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
  // With nothing saved, the outcome's text is just a cause and needs the prefix. Otherwise it
  // already says what was saved, such as "本地保存部分失败：已保存 1/3".
  const besideFailure = outcome.savedCount > 0 ? saved : `本地保存失败：${saved}`;
  const failure = keptFailure(task, reply);
  if (failure) {
    // The earlier save's text is cut off first, or each retry would add one more: "X；本地保存失败：Y"
    // becomes "X" before the new text follows.
    const told = withoutFullStop((task.message || failure).replace(EARLIER_SAVE, ''));
    return { status: failure, message: `${told}；${besideFailure}` };
  }
  if (isTaskFailed(taskStatusFromResponse(reply, ''))) {
    return {
      status: '生成失败',
      message: `${withoutFullStop(publicTaskFailureMessage(reply))}；${besideFailure}`,
    };
  }
  // One file saved out of three gives "保存部分失败", none gives "保存失败".
  if (!outcome.complete)
    return { status: outcome.savedCount > 0 ? '保存部分失败' : '保存失败', message: saved };
  // Reached when every file is saved, so this is about pictures that never came: 4 addresses for
  // an outputCount of 6 give "4/6". A missing outputCount becomes NaN, which makes the comparison
  // false, and a reply without addresses doesn't count as partial either.
  const isPartial =
    task.page === 'multi_image' &&
    task.taskId?.startsWith('image_') &&
    task.resultIndex === undefined &&
    results > 0 &&
    results < Number(task.outputCount);
  if (!isPartial) return { status: '已完成', message: saved };
  return { status: '部分完成', message: `已生成并保存 ${results}/${task.outputCount} 张` };
}
