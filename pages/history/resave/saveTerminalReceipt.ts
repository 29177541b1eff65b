import { customerMessage, UserRefusal } from '../../../contracts/errors/customerMessage';
import {
  type GenerationV2TerminalReceipt,
  generationV2TerminalReceiptHasResults,
} from '../../../contracts/generation-v2/taskReceipts';
import { pointsValueText } from '../../../contracts/values/points';
import { currentAccountScope } from '../../base/accountScope';
import {
  mergePendingImageRequests,
  readPendingImageRequests,
  removePendingImageRequests,
} from '../../tasks/generation-v2/imageJournal';
import { pendingWorkflowForTask } from '../../tasks/generation-v2/imageWorkflows';
import type { GenerationTask } from '../../tasks/records/GenerationTask';
import { storedTask, upsertGenerationTask } from '../../tasks/records/generationTaskStore';
import { isStoredImageList } from '../../tasks/records/isStoredImageList';
import { type PreparedImages, type SaveOutcome, savedPathDetails } from '../../tasks/saving/saveResults';
import type { Message } from '../../ui/Tone';
import { assertCurrent, type ResaveContext, saveHistoryImages, saveNotice } from './ResaveContext';

/** Writes a generation-v2 record to the task list and, while the request is open there, to its page's journal. */
function createRecordWriter(context: ResaveContext, task: GenerationTask, notWritten: string) {
  const { id, businessMode } = task;
  const scope = currentAccountScope();
  const workflow = pendingWorkflowForTask(task);
  const journalEntry = () =>
    workflow && readPendingImageRequests(businessMode, scope, workflow).find((entry) => entry.id === id);
  let record: GenerationTask = { ...task, details: { ...task.details, ...journalEntry()?.details } };
  return {
    /** After a restart the request's page saves by its journal alone. */
    notePaths(outcome: SaveOutcome): void {
      const entry = journalEntry();
      if (!entry) return;
      const details = { ...entry.details, ...savedPathDetails(record.outputDir ?? '', outcome) };
      mergePendingImageRequests(businessMode, [{ ...entry, details }], scope, workflow);
    },
    write(changes: Partial<GenerationTask>): GenerationTask {
      assertCurrent(context);
      const entry = journalEntry();
      if (entry) mergePendingImageRequests(businessMode, [{ ...entry, ...changes }], scope, workflow);
      record = { ...record, ...changes };
      upsertGenerationTask(record);
      const facts = (of?: GenerationTask) =>
        JSON.stringify([
          of?.taskId,
          of?.status,
          of?.chargedPoints,
          of?.generationTerminalReceipt,
          of?.generationPreparedResultImages,
        ]);
      if (facts(storedTask(id)) === facts(record)) return record;
      throw new UserRefusal(notWritten);
    },
    /** Without this the request's page would save the results a second time. */
    closeJournal(): void {
      if (journalEntry())
        removePendingImageRequests(businessMode, [id], 'terminal-recorded', scope, workflow);
    },
  };
}

/** Records how a generation-v2 task ended and saves its images. The caller holds the save claim. */
export async function saveTerminalReceipt(
  context: ResaveContext,
  task: GenerationTask,
  receipt: GenerationV2TerminalReceipt,
  options: {
    texts: { failed: string; notWritten: string; kept: string };
    images(): Promise<PreparedImages>;
  },
): Promise<Message> {
  const { texts } = options;
  const { write, notePaths, closeJournal } = createRecordWriter(context, task, texts.notWritten);
  const { result_urls: urls, outputs } = receipt.data;
  const ended = {
    progress: 100,
    generationTerminalReceipt: receipt,
    generationOriginalResultImages: urls,
    chargedPoints: pointsValueText(receipt.charged_points) || task.chargedPoints,
  };
  if (receipt.status === 'failed') {
    write({ ...ended, status: '生成失败', message: texts.failed });
    closeJournal();
    return { text: texts.failed, tone: 'error' };
  }
  if (!generationV2TerminalReceiptHasResults(receipt)) {
    write({ ...ended, status: '等待恢复', message: '结果同步中' });
    throw new UserRefusal('结果同步中');
  }
  const completed = outputs?.filter(({ status }) => status === 'completed').map(({ index }) => index);
  const saving = write({
    ...ended,
    status: '待保存结果',
    generationOutputs: outputs,
    generationResultIndexes: completed ?? [...urls.keys()],
  });
  try {
    const images = await options.images();
    assertCurrent(context);
    const outcome = await saveHistoryImages(context, saving, images, receipt.partial_success, notePaths);
    const { complete, savedPaths, previewImages } = outcome;
    const notice = saveNotice(outcome);
    const doneStatus = receipt.partial_success ? '部分完成' : '已完成';
    write({
      status: complete ? doneStatus : '保存失败',
      message: notice.text,
      generationPreparedResultImages: complete
        ? [savedPaths, previewImages].find(isStoredImageList)
        : undefined,
      resultImages: isStoredImageList(previewImages) ? previewImages : urls,
      details: { ...saving.details, ...savedPathDetails(saving.outputDir ?? '', outcome) },
    });
    if (complete) closeJournal();
    return notice;
  } catch (error) {
    write({
      status: '保存失败',
      message: `${customerMessage(error)}；${texts.kept}`,
    });
    throw error;
  }
}
