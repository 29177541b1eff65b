import { isRunningStatus, isTaskDone } from '../../contracts/errors/taskStatusWords';
import { generationV2QueryPath } from '../../contracts/generation-v2/taskReceipts';
import { recordText } from '../../contracts/values/fieldText';
import type { PlainRecord } from '../../contracts/values/records';
import { taskStatusFromRecord } from '../api/taskReply';
import { currentAccountScope } from '../base/accountScope';
import { ImageRequestList } from '../tasks/generation-v2/ImageRequestList';
import { pendingWorkflowForTask } from '../tasks/generation-v2/imageWorkflows';
import { resolveTaskQueryRoute } from '../tasks/legacy/pollTaskStatus';
import type { GenerationTask } from '../tasks/records/GenerationTask';
import { loadGenerationTasks, patchGenerationTask, storedTask } from '../tasks/records/generationTaskStore';
import { isAt } from '../tasks/records/requestStage';
import { joinRecords } from './joinRecords';
import { historyRecordTaskId, isQueriedElsewhere } from './resave/historyRecord';
import { isLeftToRunner } from './results/advanceOpenTasks';

/**
 * The reply that named the task was lost, and the service's history names it too: the request goes on from there. Nothing
 * where only the record leads to the results.
 */
export function withTaskId(task: GenerationTask, record: PlainRecord): GenerationTask | undefined {
  const taskId = historyRecordTaskId(record);
  if (!taskId || isQueriedElsewhere(record) || isLeftToRunner(task)) return undefined;
  const isV2 = resolveTaskQueryRoute(taskId, record) === 'v2';
  // The others are in the journal of their page, which finds them itself.
  if (isV2 && !task.details?.replaySourceTaskId) return undefined;
  const found = {
    taskId,
    generationQueryPath: isV2 ? generationV2QueryPath(taskId) : undefined,
    status: '正在恢复连接',
    generationSubmissionState: undefined,
  } as const;
  return patchGenerationTask(task.id, found) ? storedTask(task.id) : undefined;
}

/** Not one that only holds its place, or that was refused. */
function isAccepted(record: PlainRecord): boolean {
  const status = taskStatusFromRecord(record, '');
  return recordText(record, ['task_id', 'taskId']) !== '' && (isTaskDone(status) || isRunningStatus(status));
}

/** An open request of Vessa 3.5 learns it in the journal of its page. */
function takeUp(task: GenerationTask, record: PlainRecord): void {
  const { id, businessMode } = task;
  const workflow = pendingWorkflowForTask(task);
  const scope = currentAccountScope();
  const list = workflow && new ImageRequestList({ businessMode, workflow, scope, isOpen: () => true });
  if (!list?.find(id)) return void withTaskId(task, record);
  const taskId = historyRecordTaskId(record);
  list.update(id, { taskId, generationQueryPath: generationV2QueryPath(taskId) });
}

/**
 * A request that the service didn't find for a long time may be ordered again. When the history lists it after all, it is
 * paid for: it is followed from here, and its form waits.
 */
export function takeUpFoundRequests(records: readonly PlainRecord[]): void {
  const givenUp = loadGenerationTasks().filter(
    (task) =>
      !task.taskId && (task.generationSubmissionState === 'support_required' || isAt(task, 'missing')),
  );
  if (givenUp.length === 0) return;
  const { joined } = joinRecords(
    givenUp,
    records.filter(isAccepted).map((record) => ({ record })),
  );
  for (const [task, { record }] of joined) {
    try {
      takeUp(task, record);
    } catch {
      // A record with a faulty address, or full storage: the next reading tries again.
    }
  }
}
