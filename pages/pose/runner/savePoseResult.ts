/*
 * Saves a pose picture, checks that it really is on disk and stores the verdict as a receipt.
 * `savePoseResult` writes the phase `saving`, lets the host save, has `judgeSave` weigh the
 * outcome and then stores the result. That last step stays in `heldSaves` until its write
 * succeeds, so it can be repeated without saving again. The adopting functions work the other way
 * round: they find a picture that was saved earlier and write the receipt that it lacks.
 */
import { isLocalPreviewAsset } from '../../../contracts/values/localReferences';
import { isStrictHttpsUrl } from '../../tasks/pose-receipts/canonicalLegacyRequest';
import type { LegacyPendingRequest } from '../../tasks/pose-receipts/legacyJournal';
import type { PoseTerminalReceipt } from '../../tasks/pose-receipts/PoseTerminalReceipt';
import {
  overlayPoseTerminalReceipt,
  type SavedFileState,
} from '../../tasks/pose-receipts/poseTerminalReceipts';
import { type GenerationTask, isSamePoseTaskIdentity } from '../../tasks/records/GenerationTask';
import { storedTask } from '../../tasks/records/generationTaskStore';
import { isAt, RESULT_LOST } from '../../tasks/records/requestStage';
import { detailsAfterTry } from '../../tasks/saving/detailsAfterTry';
import {
  garmentFileNames,
  localPreviewUrls,
  type ShownSaveOutcome,
  saveResultsForPreview,
} from '../../tasks/saving/saveResults';
import { type PoseOutcome, RESULT_READY, writePoseOutcome } from './poseOutcomes';
import { type RunnerContext, SAVE_RETRY_MS } from './RunnerContext';
import { renewedResultUrls } from './renewedResultUrls';

/**
 * `save_failed` has no entry, so no file state is marked for it.
 */
const FILE_STATES: Partial<Record<PoseOutcome['phase'], SavedFileState>> = {
  saved: 'verified',
  saving: 'unconfirmed',
};

/**
 * A check that throws counts as absent. That suits callers who need proof of a file, but not
 * `verifyPoseSavedFile`, which must tell an error from a missing file.
 */
const exists = async (asset: string | undefined): Promise<boolean> =>
  Boolean(asset) && (await orvanta.localPreviewExists(asset ?? '').catch(() => false));

const previewExists = async (preview = ''): Promise<boolean> =>
  isLocalPreviewAsset(preview) && exists(preview);

/**
 * `missing` makes `saveFromReceipt` save again, so it is given only when the host answers that the
 * path doesn't exist. A failed check or an unusable preview gives `unknown`. With a good preview,
 * one recorded path gives `verified` and none gives `preview`.
 */
export async function verifyPoseSavedFile({
  savedPaths,
  previewImages,
}: PoseTerminalReceipt): Promise<SavedFileState> {
  const [path] = savedPaths;
  try {
    if (path && !(await orvanta.localPreviewExists(path, true))) return 'missing';
  } catch {
    return 'unknown';
  }
  if (previewImages.length !== 1 || !(await previewExists(previewImages[0]))) return 'unknown';
  return savedPaths.length === 1 ? 'verified' : 'preview';
}

async function judgeSave(outcome: ShownSaveOutcome): Promise<PoseOutcome> {
  const savedPaths = outcome.savedPaths.filter(Boolean);
  // The host's word isn't enough: the first file and its preview must both be found before the
  // phase becomes `saved`.
  if (outcome.complete && (await exists(savedPaths[0])) && (await previewExists(outcome.previewImages[0]))) {
    return { phase: 'saved', message: '原结果已保存', savedPaths, previewImages: outcome.previewImages };
  }
  // The host names the stage only when it knows that no file was written.
  if (savedPaths.length === 0 && outcome.results[0]?.stage) {
    return {
      phase: 'save_failed',
      message: outcome.failureMessage || '保存失败，请检查目录后重试保存原结果',
    };
  }
  // Everything in doubt ends here, for example a reported path whose file can't be found. Since
  // the file may exist, the phase stays `saving` and `finish` sets no retry timer.
  return { phase: 'saving', message: '保存结果未能确认，请核查原目录；暂不重复保存原结果', savedPaths };
}

/** The phase `saving` is stored before a byte is written. An interrupted save is repeated, and the host finds its file. */
export const savePoseResult = (
  run: RunnerContext,
  record: LegacyPendingRequest,
  receipt: PoseTerminalReceipt,
  folder = receipt.savedOutputDir,
): Promise<void> =>
  run.once('save', record.id, async () => {
    const { serverStatus, chargedPoints, taskId, phase, resultLost } = receipt;
    // A receipt with no address or with several ends quietly, without an error or a timer.
    if (receipt.resultUrls.length !== 1) return;
    // In the phase `result_ready` the address is used as it is. In any other phase it may have
    // expired, so a current one is asked for.
    const resultUrls =
      phase === 'result_ready'
        ? receipt.resultUrls
        : await renewedResultUrls(run, taskId, receipt.resultUrls);
    // Each write carries the same base values, with the outcome laid over them. The chosen folder
    // goes into the receipt, so a later retry saves to the same place.
    const write = (outcome: PoseOutcome, file?: SavedFileState) =>
      writePoseOutcome(
        run,
        record,
        { resultUrls, serverStatus, chargedPoints, savedOutputDir: folder, resultLost, ...outcome },
        file,
      );
    await write({ phase: 'saving', message: '正在保存原结果；如果保存中断，请先核查原目录' });
    // The account left before the host was called. The phase goes back to `result_ready`, since
    // `saving` would suggest that a file may exist.
    if (!run.list.isCurrent) return void (await write(RESULT_READY));
    const saved = await saveResultsForPreview({
      images: resultUrls,
      outputDir: folder,
      baseName: record.id,
      imageBaseNames: garmentFileNames(record, 1),
      onceFor: record.id,
    });
    // Built from the record with its latest receipt laid over it, so that what earlier tries noted
    // is taken into account.
    const details = detailsAfterTry(overlayPoseTerminalReceipt(record), saved.isSourceLost);
    const outcome = { ...(await judgeSave(saved)), resultLost: details[RESULT_LOST] };
    const finish = async () => {
      await write(outcome, FILE_STATES[outcome.phase]);
      if (outcome.phase === 'save_failed') run.timers.schedule(record.id, SAVE_RETRY_MS);
      // Comes after the write. If that throws, the entry remains and `continueFromReceipt` calls
      // this function again.
      run.heldSaves.delete(record.id);
      if (!run.list.isCurrent) return;
      run.preview(overlayPoseTerminalReceipt(record));
      run.outlets.show(outcome.message, outcome.phase === 'saved' ? 'success' : 'error');
    };
    // Registered before the first run, because the files may already be on disk by now and only
    // the receipt could still fail.
    run.heldSaves.set(record.id, finish);
    await finish().catch((error) => {
      run.timers.retry(record.id, 15_000);
      throw error;
    });
  });

async function recordedSave({
  details = {},
  resultImages = [],
}: GenerationTask): Promise<PoseOutcome | undefined> {
  // Paths are stored one to a line. `a.png` with a trailing line break still counts as one path,
  // while two paths give up the search.
  const savedPaths = (details.已保存路径 ?? '').split('\n').filter(Boolean);
  if (savedPaths.length !== 1 || !(await exists(savedPaths[0]))) return undefined;
  // A stored local preview is preferred; otherwise one is made from the saved file. The empty
  // fallback fails the check that follows.
  const preview = resultImages.find(isLocalPreviewAsset) ?? (await localPreviewUrls(savedPaths))[0] ?? '';
  if (!(await previewExists(preview))) return undefined;
  return { phase: 'saved', message: '原结果已保存', savedPaths, previewImages: [preview] };
}

/** The task list's record of this request, when it shows one saved picture. */
export function completedPoseTaskRecord(record: LegacyPendingRequest): GenerationTask | undefined {
  const task = record.taskId ? storedTask(record.id) : undefined;
  if (!task || !isAt(task, 'saved') || task.taskId !== record.taskId) return undefined;
  // The folder recorded in the list is withheld from the comparison.
  const isSame = isSamePoseTaskIdentity({ ...task, outputDir: undefined }, record);
  const [image = '', second] = task.resultImages ?? [];
  // Exactly one image counts, and it must be a local preview: a remote address would not show that
  // anything was saved.
  return isSame && !second && isLocalPreviewAsset(image) ? task : undefined;
}

/** Turns a save that only the journal or the task list knows of into a receipt. True when there was one. */
export async function adoptRecordedPoseSave(
  run: RunnerContext,
  record: LegacyPendingRequest,
): Promise<boolean> {
  const adopt = async (source: GenerationTask, outcome: PoseOutcome, file: SavedFileState) => {
    // The list entry may lack the original addresses, so the journal's are the fallback. Only
    // strict https addresses go into the receipt.
    const urls = source.generationOriginalResultImages ?? record.generationOriginalResultImages ?? [];
    const savedOutputDir = source.details?.保存目录 || record.outputDir;
    await writePoseOutcome(
      run,
      record,
      { ...outcome, resultUrls: urls.filter(isStrictHttpsUrl), savedOutputDir },
      file,
    );
    return true;
  };
  const finished = completedPoseTaskRecord(record);
  // The journal's own record is tried first, then the list entry. The first that leads to an
  // existing file and preview is adopted.
  for (const source of finished ? [record, finished] : [record]) {
    const outcome = await recordedSave(source);
    if (outcome) return adopt(source, outcome, 'verified');
  }
  // Last resort: the preview exists, but no saved path could be confirmed. The receipt says
  // `saved` with the file state `preview`, which keeps `saveFromReceipt` from writing a second
  // file.
  if (!finished || !(await previewExists(finished.resultImages?.[0]))) return false;
  const message = '本地预览可用，但原文件路径未记录；请核查保存目录，暂不重复保存';
  return adopt(finished, { phase: 'saved', message, previewImages: finished.resultImages }, 'preview');
}
