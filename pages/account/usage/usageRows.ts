/*
 * Makes the rows of the consumption table from either of two sources: the service's history or the
 * local task records. Both give the same `UsageRow` of finished texts and share the display
 * helpers for time, points and status, so the table need not know where a row came from. The
 * service's rows still look into the local tasks for the number of pictures.
 */
import type { BusinessMode } from '../../../contracts/values/businessMode';
import { recordText } from '../../../contracts/values/fieldText';
import { historyItemsFromPayload } from '../../api/taskReply';
import { type GenerationTask, isCancelledUnsent } from '../../tasks/records/GenerationTask';
import { recordKindLabel, taskKindLabel, usageLogTime } from '../../tasks/records/recordLabels';
import { publicImageTaskStatus, publicTaskStatus, taskPointDisplay } from '../../tasks/records/taskDisplay';

/**
 * Serves both as the size asked of the service and as the cut for the local rows.
 */
export const USAGE_ROW_LIMIT = 80;

export interface UsageRow {
  time: string;
  operator: string;
  kind: string;
  outputCount: string;
  points: string;
  status: string;
}

export function usageRowsFromPayload(
  payload: unknown,
  operator: string,
  businessMode: BusinessMode = 'domestic',
  tasks: readonly GenerationTask[] = [],
): UsageRow[] {
  return historyItemsFromPayload(payload).map((item) => {
    const count = recordText(item, ['output_count', 'outputCount', 'count'], '1');
    const id = recordText(item, ['task_id', 'taskId', 'id']);
    // The test for a `taskId` keeps a task that has '' from matching an item that has no id
    // either.
    const cutInto = tasks.find(({ taskId }) => taskId && taskId === id)?.outputCount;
    const status = recordText(item, ['status', 'state', 'task_status', 'taskStatus'], '已完成');
    const workspace = recordText(
      item,
      ['workspace', 'workspace_name', 'workspaceName', 'task_name', 'taskName'],
      '生成任务',
    );
    // Judged by the workspace text alone, in either language. It decides how points are read and
    // how the status is worded, so '视频生成' and 'video' must both match.
    const isVideo = /video|视频/i.test(workspace);
    // `points` counts as charged only for videos. Elsewhere it is ignored, and the display has to
    // work with the estimate.
    const charged = recordText(item, ['charged_points', 'chargedPoints', ...(isVideo ? ['points'] : [])]);
    const estimated = recordText(item, ['estimated_points', 'estimatedPoints'], '0');
    // Compared as numbers, since as texts '9' would beat '10'. Without a matching task
    // `Number(undefined)` is NaN, the comparison is false and the service's count stays.
    return {
      time: usageLogTime(item),
      operator: recordText(item, ['actor_user_name', 'actorUserName', 'operator', 'account'], operator),
      kind: recordKindLabel(item, businessMode),
      // To the service, a collage is one picture.
      outputCount: Number(cutInto) > Number(count) ? String(cutInto) : count,
      points: taskPointDisplay(status, charged, estimated, isVideo),
      status: isVideo ? publicTaskStatus(status) : publicImageTaskStatus(status),
    };
  });
}

/** The same from this computer's task records, which come newest first. */
export function localUsageRows(tasks: readonly GenerationTask[]): UsageRow[] {
  // Cutting from the front keeps the newest records only because of the order in which they come.
  return tasks.slice(0, USAGE_ROW_LIMIT).map((task) => {
    const { status = '', chargedPoints, estimatedPoints, updatedAt } = task;
    const isVideo = task.page === 'video';
    // Unlike a service row, this one passes on whether the task was cancelled before it was sent,
    // which only the local record can tell. Missing operators and counts become empty cells, not
    // guesses.
    return {
      time: usageLogTime({ updatedAt }),
      operator: task.operator ?? '',
      kind: taskKindLabel(task),
      outputCount: String(task.outputCount ?? ''),
      points: taskPointDisplay(status, chargedPoints, estimatedPoints, isVideo, isCancelledUnsent(task)),
      status: isVideo ? status : publicImageTaskStatus(status),
    };
  });
}
