import { UserRefusal } from '../../../contracts/errors/customerMessage';
import { failureMessage } from '../../../contracts/errors/failureMessage';
import {
  type GenerationV2TerminalReceipt,
  generationV2TerminalReceiptHasResults,
} from '../../../contracts/generation-v2/taskReceipts';
import { pointsValueText } from '../../../contracts/values/points';
import type { GenerationTask } from '../../tasks/records/GenerationTask';
import { patchGenerationTask, upsertGenerationTask } from '../../tasks/records/generationTaskStore';
import { stageOf } from '../../tasks/records/requestStage';
import { publicTaskFailureMessage } from '../../tasks/records/taskDisplay';
import type { PreparedImages } from '../../tasks/saving/saveResults';
import type { Message } from '../../ui/Tone';
import { assertCurrent, type ResaveContext, saveHistoryImages, saveNotice } from './ResaveContext';

/**
 * Notes how a generation-v2 task ended that is in no page's journal, and saves its pictures. The caller holds the save
 * claim.
 */
export async function saveTerminalReceipt(
  context: ResaveContext,
  task: GenerationTask,
  receipt: GenerationV2TerminalReceipt,
  prepare: () => Promise<PreparedImages>,
): Promise<Message> {
  assertCurrent(context);
  const { result_urls: urls, outputs } = receipt.data;
  const completed = outputs?.filter(({ status }) => status === 'completed').map(({ index }) => index);
  const ended: GenerationTask = {
    ...task,
    progress: 100,
    generationTerminalReceipt: receipt,
    generationOriginalResultImages: urls,
    generationOutputs: outputs,
    generationResultIndexes: completed ?? [...urls.keys()],
    chargedPoints: pointsValueText(receipt.charged_points) || task.chargedPoints,
  };
  if (receipt.status === 'failed') {
    const text = publicTaskFailureMessage(receipt);
    upsertGenerationTask({ ...ended, status: '生成失败', message: text });
    return { text, tone: 'error' };
  }
  if (!generationV2TerminalReceiptHasResults(receipt)) {
    upsertGenerationTask({ ...ended, status: '等待恢复', message: '结果同步中' });
    throw new UserRefusal('结果同步中');
  }
  const saving: GenerationTask = stageOf(task) === 'saved' ? ended : { ...ended, status: '待保存结果' };
  // Without a record, the file would be forgotten and saved again.
  if (!upsertGenerationTask(saving)) {
    throw new UserRefusal('历史结果尚未完整写入，请保留原任务后重试保存');
  }
  try {
    const images = await prepare();
    assertCurrent(context);
    return saveNotice(await saveHistoryImages(context, saving, images, receipt.partial_success));
  } catch (error) {
    const message = `${failureMessage(error).text}；原任务已保留，请重试保存，不必重新生成`;
    if (saving !== ended) patchGenerationTask(task.id, { status: '保存失败', message });
    throw error;
  }
}
