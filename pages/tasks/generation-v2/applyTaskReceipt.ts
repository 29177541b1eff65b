import { failureMessage } from '../../../contracts/errors/failureMessage';
import {
  assertGenerationV2Task,
  buildGenerationV2TerminalReceipt,
  type GenerationV2TaskReceipt,
  type GenerationV2TerminalReceipt,
  generationV2TerminalReceiptHasResults,
} from '../../../contracts/generation-v2/taskReceipts';
import { pointsValueText } from '../../../contracts/values/points';
import { isSameJson } from '../../../contracts/values/records';
import type { TaskStatus } from '../records/requestStage';
import type { ImageRequestContext } from './ImageRequestContext';
import { type PendingImageRequest, requestBody } from './PendingImageRequest';
import type { TaskLifecycleEvent } from './TaskLifecycleEvent';

interface Progress {
  state: TaskLifecycleEvent['state'];
  status: TaskStatus;
  message: string;
  end?: GenerationV2TerminalReceipt;
}

const paused = (message: string, end?: GenerationV2TerminalReceipt): Progress => ({
  state: 'query_paused',
  status: '等待恢复',
  message,
  end,
});

function progressOf(entry: PendingImageRequest, receipt: GenerationV2TaskReceipt): Progress {
  if (!receipt.terminal) {
    // A task that was settled later can keep the code.
    if (receipt.status === 'needs_review' || receipt.error_code === 'SUBMIT_OUTCOME_UNKNOWN') {
      return paused('生成服务尚未确认受理，系统正在查询；不会重复生成');
    }
    return { state: 'accepted', status: '生成中', message: '任务已受理，正在等待生成' };
  }
  try {
    const end = buildGenerationV2TerminalReceipt(receipt, requestBody(entry), receipt.task_id);
    if (!generationV2TerminalReceiptHasResults(end)) return paused('结果正在同步', end);
    if (end.status === 'completed') {
      return {
        state: 'result_ready',
        status: '待保存结果',
        message: '服务端已完成，请保存或切片原结果',
        end,
      };
    }
    const isRefunded = receipt.error_code === 'TIMEOUT_REFUNDED';
    const message = isRefunded ? '生成超时，服务端已完成退点结算' : '生成失败';
    return { state: 'terminal_failed', status: '生成失败', message, end };
  } catch (error) {
    return paused(failureMessage(error).text);
  }
}

/** The confirmed end of a request. After this, only saving its results changes its status. */
export function settledEnd({
  generationTerminalReceipt: end,
}: PendingImageRequest): GenerationV2TerminalReceipt | undefined {
  return end && generationV2TerminalReceiptHasResults(end) ? end : undefined;
}

export const reportEnd = (
  { report }: ImageRequestContext,
  task: PendingImageRequest,
  { status }: GenerationV2TerminalReceipt,
): TaskLifecycleEvent => report(status === 'failed' ? 'terminal_failed' : 'result_ready', task);

/** Stores the service's receipt for a task. A reply about another task is refused and changes nothing. */
export function applyTaskReceipt(
  context: ImageRequestContext,
  id: string,
  reply: unknown,
): TaskLifecycleEvent {
  const { list, report } = context;
  const entry = list.get(id);
  const receipt = assertGenerationV2Task(reply, entry.taskId, entry.selectedClientModel, id);
  const { state, status, end, ...progress } = progressOf(entry, receipt);
  const message = (state === 'terminal_failed' && context.texts?.failed(reply)) || progress.message;
  const settled = settledEnd(entry);
  if (settled) {
    // An end is final, but its result URLs may have expired and been renewed.
    const isRenewed = settled.status === 'completed' && state === 'result_ready';
    const task = isRenewed ? list.update(id, { generationTerminalReceipt: end }) : entry;
    return reportEnd(context, task, settled);
  }
  const changes: Partial<PendingImageRequest> = {
    taskId: receipt.task_id,
    generationQueryPath: receipt.query_path,
    chargedPoints: pointsValueText(receipt.charged_points) || entry.chargedPoints,
    generationTerminalReceipt: end,
    progress: receipt.terminal ? 100 : 55,
    status,
    message,
  };
  let task = entry;
  try {
    // Most polls bring nothing new, and a large batch is polled many times a second.
    if (!isSameJson({ ...entry, ...changes }, entry)) task = list.update(id, changes);
  } catch {
    // Still stored as possibly sent: the next lookup finds the task again.
    const warning = `任务已受理，但本地记录保存失败。请保留完整任务号 ${receipt.task_id}，不要重新生成。`;
    return report('storage_blocked', { ...entry, ...changes }, warning);
  }
  return report(state, task, state === 'query_paused' ? message : undefined);
}
