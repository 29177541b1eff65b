import { isRunningStatus, isTaskDone } from '../../contracts/errors/taskStatusWords';
import { generationV2QueryPath } from '../../contracts/generation-v2/taskReceipts';
import { recordText } from '../../contracts/values/fieldText';
import type { PlainRecord } from '../../contracts/values/records';
import { taskStatusFromRecord } from '../api/taskReply';
import { currentAccountScope } from '../base/accountScope';
import { ImageRequestList } from '../tasks/generation-v2/ImageRequestList';
import { pendingWorkflowForTask } from '../tasks/generation-v2/imageWorkflows';
import { FOUND_AGAIN } from '../tasks/generation-v2/recoverImageRequest';
import { resolveTaskQueryRoute } from '../tasks/legacy/pollTaskStatus';
import { resultsOfTask } from '../tasks/legacy/resultsOfTask';
import type { GenerationTask } from '../tasks/records/GenerationTask';
import { loadGenerationTasks, patchGenerationTask, storedTask } from '../tasks/records/generationTaskStore';
import { isAt } from '../tasks/records/requestStage';
import { picturesOf } from '../tasks/saving/taskPictures';
import { joinRecords } from './joinRecords';
import { historyRecordTaskId, isQueriedElsewhere } from './resave/historyRecord';
import { isLeftToRunner } from './resave/isLeftToRunner';

/**
 * The reply that named the task was lost, and the service's history names it too: the request goes on from there. Nothing
 * where only the record leads to the results.
 */
export function withTaskId(
  task: GenerationTask,
  record: PlainRecord,
  results: string[] = [],
): GenerationTask | undefined {
  const taskId = historyRecordTaskId(record);
  if (!taskId || isQueriedElsewhere(record) || isLeftToRunner(task)) return undefined;
  const isV2 = resolveTaskQueryRoute(taskId, record) === 'v2';
  // The others are in the journal of their page, which finds them itself.
  if (isV2 && !task.details?.replaySourceTaskId) return undefined;
  const found: Partial<GenerationTask> = {
    ...FOUND_AGAIN,
    taskId,
    generationQueryPath: isV2 ? generationV2QueryPath(taskId) : undefined,
    generationSubmissionState: undefined,
    ...(results.length > 0 && { status: '待保存结果', generationOriginalResultImages: results }),
  };
  return patchGenerationTask(task.id, found) ? storedTask(task.id) : undefined;
}

/** Whether a press would order it again, or nobody looks it up any more. */
function isGivenUp(task: GenerationTask): boolean {
  const { taskId, page, details, generationSubmissionState: state } = task;
  // Their runner follows only what its own journal holds.
  const isRunners = page === 'pose_generation' || page === 'outfit_batch';
  if (isRunners && !details?.replaySourceTaskId) return false;
  if (taskId) return isAt(task, 'failed') && picturesOf(task).length === 0;
  return state === 'support_required' || isAt(task, 'missing', 'failed');
}

function takeUp(task: GenerationTask, record: PlainRecord): void {
  const { id, taskId: known, businessMode } = task;
  const status = taskStatusFromRecord(record, '');
  // The task itself may lack them, or be forgotten.
  const results = isTaskDone(status) ? resultsOfTask(task, record) : [];
  if (known) return void (results.length > 0 && withTaskId(task, record, results));
  const taskId = recordText(record, ['task_id', 'taskId']);
  // Others only hold their place, or were refused.
  if (!taskId || !(isTaskDone(status) || isRunningStatus(status))) return;
  const workflow = pendingWorkflowForTask(task);
  const scope = currentAccountScope();
  const list = workflow && new ImageRequestList({ businessMode, workflow, scope, isOpen: () => true });
  if (list?.find(id))
    list.update(id, { ...FOUND_AGAIN, taskId, generationQueryPath: generationV2QueryPath(taskId) });
  else withTaskId(task, record, results);
}

/**
 * A request that the service didn't know, or that ended without its pictures, may be ordered again. When the history lists
 * it as accepted or made, it is paid for: it is followed from here, and its form waits.
 */
export function takeUpFoundRequests(records: readonly PlainRecord[]): void {
  const tasks = loadGenerationTasks();
  if (!tasks.some(isGivenUp)) return;
  const { joined } = joinRecords(
    tasks,
    records.map((record) => ({ record })),
  );
  for (const [task, { record }] of joined) {
    try {
      if (isGivenUp(task)) takeUp(task, record);
    } catch {
      // A record with a faulty address, or full storage: the next reading tries again.
    }
  }
}
