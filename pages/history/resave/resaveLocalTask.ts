import { UserRefusal } from '../../../contracts/errors/customerMessage';
import { resultUrlsFromResponse } from '../../api/taskReply';
import { normalizeStoredTaskForRecovery } from '../../tasks/legacy/normalizeStoredTaskForRecovery';
import { assertTaskModelIdentity, resolveTaskQueryRoute } from '../../tasks/legacy/pollTaskStatus';
import { settleLegacyTask } from '../../tasks/legacy/settleLegacyTask';
import type { GenerationTask } from '../../tasks/records/GenerationTask';
import { storedTask } from '../../tasks/records/generationTaskStore';
import { TaskUnderway } from '../../tasks/records/TaskUnderway';
import { needsOtherFolder } from '../../tasks/saving/saveResults';
import { picturesOf } from '../../tasks/saving/taskPictures';
import type { Message } from '../../ui/Tone';
import {
  assertCurrent,
  NO_RESULT_YET,
  type ResaveContext,
  restoreNotice,
  saveHistoryImages,
  saveNotice,
  withSaveClaim,
} from './ResaveContext';
import { isGpt25Task, resaveGpt25Task } from './resaveGpt25Task';
import { resaveHistoryRecord } from './resaveHistoryRecord';

export function queryStoredTask({ api }: ResaveContext, task: GenerationTask): Promise<unknown> {
  const { taskId = '' } = task;
  const route = resolveTaskQueryRoute(taskId, task);
  return api.queryTask(taskId, route, route && assertTaskModelIdentity(task));
}

export async function resaveLocalTask(context: ResaveContext, task: GenerationTask): Promise<Message> {
  const { id, taskId, generationTerminalReceipt: receipt } = task;
  if (isGpt25Task(task)) return resaveGpt25Task(context, task);
  if (taskId && receipt && resolveTaskQueryRoute(taskId, task)) {
    return resaveHistoryRecord(context, {
      task_id: taskId,
      query_path: task.generationQueryPath,
      client_request_id: id,
      model_id: receipt.model_id,
      output_count: task.outputCount,
      workspace: task.workspace,
      output_dir: task.outputDir,
      business_mode: task.businessMode,
    });
  }
  const images = picturesOf(task);
  if (images.length > 0) {
    const outcome = await withSaveClaim(task, () => saveHistoryImages(context, task, images));
    const notice = saveNotice(outcome);
    // A folder that takes no files takes those of the service neither.
    if (outcome.complete || !taskId || needsOtherFolder(notice)) return notice;
  }
  if (!taskId) throw new UserRefusal('这条历史记录没有可恢复的任务号');
  const underway = new TaskUnderway(normalizeStoredTaskForRecovery(storedTask(id) ?? task));
  const reply = await queryStoredTask(context, underway.task);
  assertCurrent(context);
  if (resultUrlsFromResponse(reply).length === 0) throw new UserRefusal(NO_RESULT_YET);
  const { byUser, outputDir } = context;
  const { step, message } = await settleLegacyTask(underway, reply, { byUser, outputDir });
  assertCurrent(context);
  if (step === 'waiting') throw new UserRefusal(message || NO_RESULT_YET);
  return restoreNotice(step === 'saved', message);
}
