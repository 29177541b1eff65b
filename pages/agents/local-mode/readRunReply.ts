import Big from 'big.js';
import { isTaskDone, isTaskFailed } from '../../../contracts/errors/taskStatusWords';
import {
  assertGenerationV2Task,
  buildGenerationV2TerminalReceipt,
} from '../../../contracts/generation-v2/taskReceipts';
import {
  pointFromResponse,
  resultUrlsFromResponse,
  taskIdFromResponse,
  taskStatusFromResponse,
} from '../../api/taskReply';
import type { GenerationTask } from '../../tasks/records/GenerationTask';
import type { TaskTexts } from '../../tasks/records/TaskUnderway';
import { publicTaskFailureMessage } from '../../tasks/records/taskDisplay';

const V2_MODEL = 'image_gpt_2_5';

/** What a submit or query reply says about a request for `count` pictures. `first` carries the request's id. */
export function readRunReply(reply: unknown, first: GenerationTask, count: number) {
  const isV2 = first.generationRoute === 'v2';
  const receipt = isV2 ? assertGenerationV2Task(reply, first.taskId, V2_MODEL, first.id) : null;
  const taskId = receipt?.task_id || taskIdFromResponse(reply) || first.taskId;
  const status = taskStatusFromResponse(reply, '');
  const isFailed = receipt ? receipt.status === 'failed' : isTaskFailed(status);
  const isDone = !isFailed && (receipt ? receipt.status === 'completed' : isTaskDone(status));
  const charged = String(
    receipt?.charged_points ?? pointFromResponse(reply, ['charged_points', 'chargedPoints']),
  );
  const references = first.details?.agentReferenceUrls?.split('\n') ?? [];
  const urls = resultUrlsFromResponse(reply).filter((url) => !references.includes(url));
  const hasEnded = isFailed || isDone;
  // Until the request ends, its charge still covers the pictures to come.
  const shares = hasEnded ? urls.length : count;
  const isShared = count > 1 && shares > 0 && /^\d+(\.\d+)?$/.test(charged);

  const request = { model: V2_MODEL, client_request_id: first.id, output_count: count };
  const facts: Partial<GenerationTask> = {
    taskId,
    generationQueryPath: receipt?.query_path,
    ...(taskId && { generationSubmissionState: undefined }),
    ...(receipt?.terminal && {
      generationTerminalReceipt: buildGenerationV2TerminalReceipt(receipt, request, receipt.task_id),
    }),
  };
  const isRefunded = receipt?.error_code === 'TIMEOUT_REFUNDED';
  const failure = isRefunded ? '生成超时，服务端已完成退点结算' : publicTaskFailureMessage(reply);
  let progress: TaskTexts = { status: '生成中', progress: 55, message: '原任务正在生成' };
  if (isFailed) progress = { status: '生成失败', progress: 100, message: failure };
  else if (isDone && urls.length === 0)
    progress = { status: '等待恢复', progress: 100, message: '图片正在同步' };
  else if (isDone) progress = { status: '待保存结果', progress: 100, message: '服务端已完成，正在保存图片' };
  return {
    facts,
    progress: { ...progress, chargedPoints: count === 1 ? charged : undefined },
    urls,
    hasEnded,
    chargePerImage: isShared ? new Big(charged).div(shares).toFixed(2) : charged,
  };
}
