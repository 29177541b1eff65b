import { isTaskDone, isTaskFailed } from '../../contracts/errors/taskStatusWords';
import { recordText } from '../../contracts/values/fieldText';
import type { PlainRecord } from '../../contracts/values/records';
import { taskStatusFromRecord } from '../api/taskReply';
import { taskAccountScope } from '../base/accountScope';
import type { GenerationTask } from '../tasks/records/GenerationTask';
import { statusFromService } from '../tasks/records/taskDisplay';
import { historyRecordTaskId } from './resave/historyRecord';

/** When a record's request was made, in the service's words. */
export const recordDate = (record: PlainRecord): string =>
  recordText(record, ['created_at', 'createdAt', 'time', 'updated_at', 'updatedAt']);

/** The local tasks that surely are this record's request: several when its pictures have records of their own. */
function localTasksOf(record: PlainRecord, tasks: readonly GenerationTask[]): GenerationTask[] {
  const taskId = historyRecordTaskId(record);
  const requestId = recordText(record, ['client_request_id', 'clientRequestId']);
  const owner = recordText(record, ['actor_user_id', 'actorUserId']);
  return tasks.filter(
    (task) =>
      (taskId && task.taskId ? task.taskId === taskId : task.id === requestId) &&
      (!owner || taskAccountScope(task) === `actor-${owner}`),
  );
}

/**
 * The service's history and the local tasks hold the same requests, and two entries with a price would look like two
 * charges. Gives each local task its record; `others` have no local task, or may belong to another one. `listed` also has
 * those that share a record, which says only when they were ordered.
 */
export function joinRecords<Entry extends { record: PlainRecord }>(
  tasks: readonly GenerationTask[],
  entries: readonly Entry[],
): {
  joined: ReadonlyMap<GenerationTask, Entry>;
  listed: ReadonlyMap<GenerationTask, Entry>;
  others: Entry[];
} {
  const joined = new Map<GenerationTask, Entry>();
  const listed = new Map<GenerationTask, Entry>();
  const others = entries.filter((entry) => {
    const [task, ...more] = localTasksOf(entry.record, tasks);
    // A second task of one request is a second charge.
    if (!task || joined.has(task)) return true;
    for (const each of [task, ...more]) listed.set(each, entry);
    // Several local tasks have their parts of the price already.
    if (more.length === 0) joined.set(task, entry);
    return false;
  });
  return { joined, listed, others };
}

/** The local task with what the service knows better. */
export function withServiceFacts(task: GenerationTask, record: PlainRecord): GenerationTask {
  const text = (...names: string[]) => recordText(record, names);
  const status = taskStatusFromRecord(record);
  const charged = text('charged_points', 'chargedPoints');
  // The charge is final once the task has ended; a later refund is known to the service alone.
  const isFinal = charged !== '' && (isTaskDone(status) || isTaskFailed(status));
  return {
    ...task,
    // A task that was saved again from the history is dated by that.
    createdAt: text('created_at', 'createdAt') || task.createdAt,
    estimatedPoints: task.estimatedPoints || text('estimated_points', 'estimatedPoints'),
    chargedPoints: isFinal ? charged : task.chargedPoints || charged,
    // Without a task id this computer never learned the outcome. With one, the local status also covers saving.
    ...(!task.taskId && {
      taskId: historyRecordTaskId(record),
      status: isTaskDone(status) ? '已完成' : statusFromService(status),
      message: text('message', 'reason', 'log'),
    }),
  };
}
