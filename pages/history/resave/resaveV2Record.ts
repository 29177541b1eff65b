import { UserRefusal } from '../../../contracts/errors/customerMessage';
import {
  assertGenerationV2Task,
  buildGenerationV2TerminalReceipt,
  generationV2QueryPath,
} from '../../../contracts/generation-v2/taskReceipts';
import { normalizeHistoryBusinessMode } from '../../../contracts/values/businessMode';
import type { PlainRecord } from '../../../contracts/values/records';
import { workspaceLabel } from '../../../contracts/values/workspaces';
import { resultUrlsFromResponse } from '../../api/taskReply';
import { assertTaskModelIdentity, resolveTaskQueryRoute } from '../../tasks/legacy/pollTaskStatus';
import type { GenerationTask } from '../../tasks/records/GenerationTask';
import { loadGenerationTasks } from '../../tasks/records/generationTaskStore';
import type { Message } from '../../ui/Tone';
import { isOwnRecord, recordWorkspace } from './historyRecord';
import { historyRecordImages } from './historyRecordImages';
import {
  assertCurrent,
  type ResaveContext,
  STILL_RUNNING,
  saveTransientTask,
  withSaveClaim,
} from './ResaveContext';
import { isGpt25Task, resaveGpt25Task } from './resaveGpt25Task';
import { saveTerminalReceipt } from './saveTerminalReceipt';

interface V2Identity {
  requestId: string;
  taskId: string;
  model: string;
}

function identityOf({ businessMode }: ResaveContext, record: PlainRecord, taskId: string): V2Identity {
  if (record.business_mode && normalizeHistoryBusinessMode(record.business_mode) !== businessMode) {
    throw new UserRefusal('历史任务属于其他业务工作区，请切换到原工作区恢复');
  }
  const model = assertTaskModelIdentity(record);
  const requestId = typeof record.client_request_id === 'string' ? record.client_request_id : '';
  const named = [record.model_id, record.model].filter((name) => name != null);
  const isComplete =
    named.length > 0 &&
    named.every((name) => name === model) &&
    requestId.trim() !== '' &&
    requestId.length <= 120 &&
    record.query_path === generationV2QueryPath(taskId);
  if (model && isComplete) return { requestId, taskId, model };
  throw new UserRefusal('专用历史记录缺少完整模型或原请求身份，请保留记录并从原工作流恢复');
}

/** The local record of the same request. One that agrees only in part is never overwritten. */
function matchingLocalTask({ requestId, taskId, model }: V2Identity): GenerationTask | undefined {
  const isV2 = (task: GenerationTask) => resolveTaskQueryRoute(taskId, task) === 'v2';
  const matches = loadGenerationTasks().filter(
    (task) =>
      task.id === requestId ||
      (task.taskId === taskId && (isV2(task) || task.regenerateRequest?.submitMethod === 'generation-v2')),
  );
  const agrees = (task: GenerationTask) => {
    const { generationTerminalReceipt: receipt, regenerateRequest: request } = task;
    const isOwnReceipt =
      !receipt ||
      (receipt.client_request_id === requestId &&
        receipt.model_id === model &&
        receipt.task_id === taskId &&
        receipt.query_path === generationV2QueryPath(taskId));
    return (
      task.id === requestId &&
      // The reply that named the task may have been lost.
      [taskId, undefined].includes(task.taskId) &&
      isV2(task) &&
      (assertTaskModelIdentity(task) ?? receipt?.model_id) === model &&
      (request?.payload.client_request_id ?? requestId) === requestId &&
      isOwnReceipt
    );
  };
  if (matches.every(agrees)) return matches[0];
  throw new UserRefusal('任务记录信息不一致，请保留记录并联系支持');
}

/** Turns a generation-v2 history record into a local record, and saves its results. */
export async function resaveV2Record(
  context: ResaveContext,
  record: PlainRecord,
  transient: GenerationTask & { taskId: string },
): Promise<Message> {
  const identity = identityOf(context, record, transient.taskId);
  const { requestId, taskId, model } = identity;
  const local = matchingLocalTask(identity);
  if (local && isGpt25Task(local)) return resaveGpt25Task(context, { ...local, taskId });
  const isImage = model === 'image_gpt_2_5';
  const workspace = recordWorkspace(record);
  // Outside agents also order details in two rows, and the record doesn't say so.
  if (isImage && record.source === 'external_agent' && /detail|详情/.test(workspace)) {
    throw new UserRefusal('这条母图历史缺少原网格请求，请从原工作流恢复；不会把一张母图标记为完整切片');
  }
  if (!isOwnRecord(record, context.session)) {
    return withSaveClaim(transient, async () => {
      const images = await historyRecordImages(resultUrlsFromResponse(record), workspace);
      assertCurrent(context);
      return saveTransientTask(transient, record, images);
    });
  }
  return withSaveClaim({ id: requestId, taskId }, async () => {
    const reply = await context.api.queryTask(taskId, 'v2', model);
    const { terminal, output_count: count } = assertGenerationV2Task(reply, taskId, model, requestId);
    if (!terminal) throw new UserRefusal(STILL_RUNNING);
    if (typeof count !== 'number' || count < 1 || count !== Number(transient.outputCount)) {
      throw new UserRefusal('记录中的图片数量不一致，请返回生成页面查看原任务');
    }
    const request = { model, client_request_id: requestId, output_count: count };
    const receipt = buildGenerationV2TerminalReceipt(reply, request, taskId);
    const task: GenerationTask = {
      ...transient,
      status: '待保存结果',
      ...matchingLocalTask(identity),
      id: requestId,
      outputDir: transient.outputDir,
      generationRoute: 'v2',
      generationQueryPath: receipt.query_path,
      ...(isImage && { selectedClientModel: model }),
      // Otherwise its prompt is stored as the workspace, and can make it look like a collage.
      ...(isImage && !workspace && { page: 'poster', workspace: workspaceLabel('poster') }),
    };
    return saveTerminalReceipt(context, task, receipt, () =>
      historyRecordImages(receipt.data.result_urls, workspace),
    );
  });
}
