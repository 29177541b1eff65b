/*
 * Moves sent requests forward one step at a time, and takes up those that an earlier page left. A
 * step uses the known task id, or looks it up when the outcome of the submission is unknown, and
 * then queries the task; a failure leads to a timed retry. Resuming mirrors the journal into the
 * task list, then settles pose receipts or orphaned outfit cards, and runs the steps last, so that
 * they start from settled records.
 */
import { runWithConcurrency } from '../../base/runWithConcurrency';
import {
  findPoseTerminalReceipt,
  isPosePictureUnsaved,
  isPoseReceiptListed,
  markPoseTerminalFileState,
  writePoseTerminalReceipt,
} from '../../tasks/pose-receipts/poseTerminalReceipts';
import { isUnsettled } from '../../tasks/records/GenerationTask';
import { loadGenerationTasks, writeTogether } from '../../tasks/records/generationTaskStore';
import { endNeverAccepted, endOrphanedOutfitCards } from './endUnchargedRequests';
import { lookupLegacyRequest } from './lookupLegacyRequest';
import { releasePoseJournalEntry } from './poseOutcomes';
import { queryLegacyTask } from './queryLegacyTask';
import type { RunnerContext } from './RunnerContext';
import { completedPoseTaskRecord, verifyPoseSavedFile } from './savePoseResult';

/** Looks up, queries or saves a sent request, whichever is due. It never sends, and never fails. */
export async function advanceLegacyRequest(run: RunnerContext, id: string, byUser = false): Promise<void> {
  const { list, timers } = run;
  if (!list.isCurrent) return;
  // The running step may have set the timer that has just fired.
  if (run.isInFlight(id)) return timers.schedule(id, 1_000);
  try {
    await run.once('request', id, async () => {
      const record = list.findAnywhere(id);
      if (!record) return;
      // A refused or cancelled request whose journal entry has stayed.
      if (findPoseTerminalReceipt(record)?.taskId === '') return void releasePoseJournalEntry(run, id);
      // Without a task id, only a request in the state 'unknown' is looked up. One in another
      // state is left alone, as there is nothing to query.
      const isLost = record.generationSubmissionState === 'unknown';
      const taskId = run.taskIdOf(record) ?? (isLost ? await lookupLegacyRequest(run, record) : undefined);
      // The lookup may have changed the record, so it is read again; the earlier copy serves if
      // the list no longer finds it.
      if (taskId) await queryLegacyTask(run, list.find(id) ?? record, taskId, byUser);
    });
  } catch {
    if (!list.isCurrent) return;
    timers.retry(id);
    run.outlets.show('原任务暂时无法查询，系统会继续尝试', 'warning');
  }
}

async function resumePoseRecords(run: RunnerContext): Promise<void> {
  const { list } = run;
  for (const record of list.read()) {
    const receipt = findPoseTerminalReceipt(record);
    // A version 1 receipt is written again with the journal record as its original task. This
    // comes before the release below, while the journal entry is still there to copy from.
    if (receipt?.version === 1) {
      await writePoseTerminalReceipt({
        ...receipt,
        originalTask: { ...record, taskId: receipt.taskId },
      }).catch(() => {});
    }
    if (receipt && !releasePoseJournalEntry(run, record.id)) {
      run.outlets.show('部分终态已保留，但本地任务空间暂未释放；请检查磁盘空间', 'warning');
    }
    const { generationSubmissionState: state, details } = record;
    if (!receipt && state === 'support_required' && details.legacyLookupTerminal === 'failed_pre_upstream') {
      await endNeverAccepted(run, record).catch(run.showError);
    }
  }
  // Tasks that still look open in the task list. Their receipts are carried along even when they
  // are no longer listed, so that the end can be mirrored below.
  const unsettled = new Set(loadGenerationTasks().flatMap((task) => (isUnsettled(task) ? task.id : [])));
  const carried = list.carried((receipt) => isPoseReceiptListed(receipt) || unsettled.has(receipt.id));
  const receipts = [...list.read(), ...carried].flatMap((record) => findPoseTerminalReceipt(record) ?? []);
  const saved = receipts.filter(({ phase }) => phase === 'saved');
  const states = await runWithConcurrency(saved, verifyPoseSavedFile, { concurrency: 16 });
  // States are matched to receipts by position, and a missing one counts as 'unknown'.
  for (const [index, receipt] of saved.entries())
    markPoseTerminalFileState(receipt, states[index] ?? 'unknown');
  // The task list may have missed the end, and keeps what looks open for good.
  if (list.isCurrent) writeTogether(() => carried.filter(({ id }) => unsettled.has(id)).forEach(list.mirror));
}

/** Takes up what an earlier page left. Unsent requests wait for the user. */
export async function resumeLegacyRequests(run: RunnerContext): Promise<void> {
  const { list } = run;
  const unmirrored = list.read().filter((record) => !list.isPose || !completedPoseTaskRecord(record));
  writeTogether(() => unmirrored.forEach(list.mirror));
  if (list.isPose) await resumePoseRecords(run);
  else endOrphanedOutfitCards(run);
  // These receipts still have work due, a picture to save or a result to check, and may have no
  // journal entry, so they get a step beside the journal records.
  const unfinished = list.carried(
    (receipt) => isPosePictureUnsaved(receipt) || receipt.phase === 'review_required',
  );
  await runWithConcurrency([...list.read(), ...unfinished], ({ id }) => run.outlets.step(id));
}
