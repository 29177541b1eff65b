/*
 * Answers the user's wish to save a picture, by one of three routes. With a pose receipt, it
 * refuses, saves the original again or makes a copy, depending on the phase and on the file on
 * disk. With only an open record, it stores the new folder and lets the normal flow go on. With
 * neither, it copies the images of the task itself and updates the list.
 */
import { UserRefusal } from '../../../contracts/errors/customerMessage';
import type { LegacyPendingRequest } from '../../tasks/pose-receipts/legacyJournal';
import type { PoseTerminalReceipt } from '../../tasks/pose-receipts/PoseTerminalReceipt';
import {
  findPoseTerminalReceipt,
  isPoseSavedFileMissing,
} from '../../tasks/pose-receipts/poseTerminalReceipts';
import type { GenerationTask } from '../../tasks/records/GenerationTask';
import { storedTask } from '../../tasks/records/generationTaskStore';
import { isAt } from '../../tasks/records/requestStage';
import {
  garmentFileNames,
  SAVED_AGAIN,
  savedPathDetails,
  saveOutcomeMessage,
  saveResultsForPreview,
} from '../../tasks/saving/saveResults';
import { advanceLegacyRequest } from './advanceLegacyRequest';
import type { RunnerContext } from './RunnerContext';
import { savePoseResult, verifyPoseSavedFile } from './savePoseResult';

/**
 * Makes an extra copy and reports it, but writes no receipt, so the original's recorded folder and
 * paths stay as they were.
 */
async function saveCopy(run: RunnerContext, task: GenerationTask, images: string[], outputDir: string) {
  const imageBaseNames = garmentFileNames(task, 1);
  const outcome = await saveResultsForPreview({ images, outputDir, baseName: task.id, imageBaseNames });
  // Checked once the host is done: the files may be written by then, but the message belongs only
  // to the account that asked.
  run.list.assertCurrent();
  const isAgain = outcome.complete && isAt(task, 'saved');
  run.outlets.show(
    isAgain ? SAVED_AGAIN : saveOutcomeMessage(outcome, '张图片'),
    outcome.complete ? 'success' : 'error',
  );
  return outcome;
}

async function saveFromReceipt(
  run: RunnerContext,
  record: LegacyPendingRequest,
  receipt: PoseTerminalReceipt,
  folder: string,
): Promise<void> {
  const { phase } = receipt;
  if (phase === 'failed' || phase === 'submit_rejected' || phase === 'cancelled')
    throw new UserRefusal('原任务没有可保存的生成结果');
  if (phase === 'review_required')
    throw new UserRefusal(receipt.message || '原任务结果待核查，暂无可保存的图片');

  // Once the file has gone, another picture may have been saved under its name.
  const isGone = phase !== 'saved' || isPoseSavedFileMissing(record);
  // Only a receipt in the phase `saved` whose file isn't known to be gone is checked on disk. A
  // `save_failed` receipt, for example, goes straight to a new save.
  const file = isGone ? 'missing' : await verifyPoseSavedFile(receipt);
  if (file === 'missing') return savePoseResult(run, record, receipt, folder);
  // Covers `preview` and `unknown`. The original may still be there, so saving again could leave
  // two files.
  if (file !== 'verified')
    throw new UserRefusal('原文件可能仍在保存目录，预览暂不可用；请先核查原文件，暂不重复保存');
  // The original is verified in its folder, so only a different folder gets a copy, made from the
  // local preview.
  if (folder === receipt.savedOutputDir) throw new UserRefusal('原结果已保存在该目录，请选择其他目录另存');
  await saveCopy(run, record, receipt.previewImages, folder);
}

/** Saves a task's picture into its `outputDir` because the user asks for it. */
export async function saveSelectedResult(run: RunnerContext, task: GenerationTask): Promise<void> {
  const { id, outputDir = '', resultImages = [] } = task;
  const record = run.list.findAnywhere(id);
  const receipt = record && findPoseTerminalReceipt(record);
  if (record && receipt)
    return saveFromReceipt(run, record, receipt, outputDir.trim() ? outputDir : receipt.savedOutputDir);
  if (record) {
    // Stored before advancing, so the next step already saves to the new folder. A blank folder
    // leaves the record's own in place.
    if (outputDir.trim() && outputDir !== record.outputDir)
      run.store(id, { outputDir }, 'save_directory_changed');
    return advanceLegacyRequest(run, id, true);
  }
  if (resultImages.length !== 1) throw new UserRefusal('换装结果尚未齐全，系统会继续查询');
  const outcome = await saveCopy(run, task, resultImages, outputDir);
  // `saveCopy` has already shown the failure; the list entry keeps its earlier images and status.
  if (!outcome.complete) return;
  // Read after the save, so changes made to the entry meanwhile aren't overwritten with the
  // caller's older copy.
  const stored = storedTask(id) ?? task;
  const saved: GenerationTask = {
    ...stored,
    outputDir,
    status: '已完成',
    resultImages: outcome.previewImages,
    message: saveOutcomeMessage(outcome, '张图片'),
    details: { ...stored.details, ...savedPathDetails(outputDir, outcome) },
  };
  run.list.mirror(saved);
  run.preview(saved);
}
