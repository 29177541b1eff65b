import { UserRefusal } from '../../../contracts/errors/customerMessage';
import { isTaskDone, isTaskFailed } from '../../../contracts/errors/taskStatusWords';
import { recordText } from '../../../contracts/values/fieldText';
import type { PlainRecord } from '../../../contracts/values/records';
import { workspaceLabel } from '../../../contracts/values/workspaces';
import { resultUrlsFromResponse, taskStatusFromResponse } from '../../api/taskReply';
import { currentAccountScope } from '../../base/accountScope';
import { isoNow } from '../../base/isoNow';
import { resolveTaskQueryRoute } from '../../tasks/legacy/pollTaskStatus';
import type { GenerationTask } from '../../tasks/records/GenerationTask';
import { loadGenerationTasks } from '../../tasks/records/generationTaskStore';
import { publicTaskCode } from '../../tasks/records/taskDisplay';
import { FIRST_DATE } from '../../tasks/records/taskTimes';
import { saveResultsForPreview } from '../../tasks/saving/saveResults';
import type { Message } from '../../ui/Tone';
import { recordDate } from '../joinRecords';
import {
  historyRecordOutputDir,
  historyRecordTaskId,
  isOwnRecord,
  isQueriedElsewhere,
  recordWorkspace,
  workspacePageKind,
} from './historyRecord';
import { historyRecordImages } from './historyRecordImages';
import {
  assertCurrent,
  NO_RESULT_YET,
  type ResaveContext,
  STILL_RUNNING,
  saveNotice,
  saveTransientTask,
  withSaveClaim,
} from './ResaveContext';
import { resaveV2Record } from './resaveV2Record';

/** The record as a task of this account. It is not stored. */
async function transientTask(
  context: ResaveContext,
  record: PlainRecord,
  taskId: string,
): Promise<GenerationTask> {
  const { businessMode, session } = context;
  const text = (fallback: string, ...names: string[]) => recordText(record, names, fallback);
  const workspace = recordWorkspace(record) || text('product', 'task_name', 'taskName');
  const page = workspacePageKind(workspace);
  const now = isoNow();
  return {
    id: `history-resave-${taskId || text('', 'id')}`,
    storageAccountScope: currentAccountScope().accountScope,
    taskId: taskId || undefined,
    businessMode,
    page,
    // The service's records hold a key or a label.
    workspace: workspaceLabel(workspace),
    title: text(publicTaskCode(taskId), 'task_name', 'taskName', 'name', 'title'),
    operator: text(session.actor_user_name || '当前账号', 'actor_user_name', 'actorUserName', 'operator'),
    outputCount: text('1', 'output_count', 'outputCount', 'count'),
    outputDir: context.outputDir ?? (await historyRecordOutputDir(record, page, businessMode)),
    status: '已完成',
    createdAt: now,
    updatedAt: now,
    details: { [FIRST_DATE]: recordDate(record) },
  };
}

/** Saves the results of one of the service's history records. */
export async function resaveHistoryRecord(context: ResaveContext, record: PlainRecord): Promise<Message> {
  const taskId = historyRecordTaskId(record);
  if (!taskId && (record.query_path || record.generationQueryPath || record.generationRoute)) {
    throw new UserRefusal('历史记录缺少原任务身份，请从原工作流恢复');
  }
  const task = await transientTask(context, record, taskId);
  assertCurrent(context);
  if (taskId && !isQueriedElsewhere(record) && resolveTaskQueryRoute(taskId, record))
    return resaveV2Record(context, record, { ...task, taskId });
  return withSaveClaim(task, () => saveLegacyRecord(context, record, task));
}

async function saveLegacyRecord(
  context: ResaveContext,
  record: PlainRecord,
  task: GenerationTask,
): Promise<Message> {
  const { taskId, businessMode, page, outputDir } = task;
  const canQuery = !isQueriedElsewhere(record) && isOwnRecord(record, context.session);
  const reply = taskId && canQuery ? await context.api.queryTask(taskId) : record;
  assertCurrent(context);
  const status = taskStatusFromResponse(reply, '');
  if (status && !isTaskDone(status) && !isTaskFailed(status)) throw new UserRefusal(STILL_RUNNING);
  const urls = [reply, record].map(resultUrlsFromResponse).find((found) => found.length > 0);
  if (!urls) throw new UserRefusal(taskId ? NO_RESULT_YET : '这条历史记录没有可保存的结果');
  if (!taskId) {
    const baseName = page === 'video' ? 'Orvanta-视频' : `${businessMode}_${page}_history`;
    return saveNotice(await saveResultsForPreview({ images: urls, outputDir, baseName }));
  }
  const local = loadGenerationTasks().find(
    (own) => own.taskId === taskId || own.id === record.client_request_id,
  );
  const images = await historyRecordImages(urls, recordWorkspace(record), local);
  assertCurrent(context);
  return saveTransientTask(task, reply, images);
}
