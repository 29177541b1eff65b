/*
 * Saves the picture of a finished outfit request and keeps the record in step with the save. The
 * result addresses are stored first, then the files are written, then the outcome is recorded.
 * Only a complete save releases the record; an incomplete one and a thrown error both keep the
 * original addresses and set the same retry timer.
 */
import { UserRefusal } from '../../../contracts/errors/customerMessage';
import { failureMessage } from '../../../contracts/errors/failureMessage';
import { isStrictHttpsUrl } from '../../tasks/pose-receipts/canonicalLegacyRequest';
import type { LegacyPendingRequest } from '../../tasks/pose-receipts/legacyJournal';
import { isAt } from '../../tasks/records/requestStage';
import { detailsAfterTry } from '../../tasks/saving/detailsAfterTry';
import { savedPathDetails, saveOutcomeMessage } from '../../tasks/saving/saveResults';
import { saveOnce } from '../../tasks/saving/saveTaskResults';
import type { RecordChanges } from './LegacyRequestList';
import { type RunnerContext, SAVE_RETRY_MS } from './RunnerContext';

/** An outfit request that the service has finished is no longer an open submission, and may be regenerated. */
export function releaseLegacyRecord(run: RunnerContext, record: LegacyPendingRequest): void {
  // Clearing the submission state is what marks the request as no longer open. The list is updated
  // before the runner forgets the id.
  run.list.release({ ...record, generationSubmissionState: undefined });
  run.forget(record.id);
}

/** Saves an outfit result once, across retries and runner instances. A failed save is retried until it works. */
export const saveLegacyResult = (
  run: RunnerContext,
  record: LegacyPendingRequest,
  images: string[],
  byUser = false,
): Promise<void> =>
  run.once('save', record.id, async () => {
    const { list } = run;
    const { id, outputDir } = record;
    // Stands outside the `try`, so this refusal goes to the caller and isn't recorded as a failed
    // save.
    if (!isStrictHttpsUrl(images[0])) throw new UserRefusal('原任务结果链接尚未齐全，系统会继续查询');
    const ready: RecordChanges = {
      // A retry that gives nothing new doesn't take the buttons off its card meanwhile.
      status: isAt(record, 'unsaved') ? record.status : '待保存结果',
      resultImages: images,
      generationOriginalResultImages: images,
    };
    // Stored before any file is written. If the save is interrupted, `queryOutfit` finds the
    // address in the record and saves from it without a status query.
    run.preview(run.store(id, ready, 'result_ready'));
    try {
      const outcome = await saveOnce(record, images, { baseName: id, byUser });
      const changes: RecordChanges = {
        status: outcome.complete ? '已完成' : '保存失败',
        progress: 100,
        resultImages: outcome.previewImages,
        message: saveOutcomeMessage(outcome, '张图片'),
        details: {
          ...detailsAfterTry(record, outcome.isSourceLost),
          ...savedPathDetails(outputDir, outcome),
        },
      };
      // The update comes before the release, so the released record already carries the final
      // status, previews and paths.
      const saved = list.update(id, changes);
      // An incomplete outcome arrives without an exception, so it needs its own timer here besides
      // the one in the catch.
      if (outcome.complete) releaseLegacyRecord(run, saved);
      else run.timers.schedule(id, SAVE_RETRY_MS);
      run.report(saved, outcome.complete ? 'completed' : 'storage_blocked');
      run.preview(saved);
    } catch (error) {
      // Nothing may be shown or stored for an account that has left, so this check precedes the
      // rest of the handling.
      list.assertCurrent();
      run.reportLegacyDiagnostic(record, 'save', error);
      run.timers.schedule(id, SAVE_RETRY_MS);
      const { text, reason } = failureMessage(error);
      const message = `${text}；原结果已保留，系统会重试保存`;
      run.outlets.show(message, 'error', reason);
      const failed = { status: '保存失败', resultImages: images, message, reason } as const;
      // Restores the remote addresses as the shown images, so the card still has its picture while
      // the save is pending.
      run.preview(run.store(id, failed, 'storage_blocked'));
    }
  });
