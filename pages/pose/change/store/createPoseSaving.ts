/*
 * Writes the results of pose tasks to files and records how each attempt ended. Automatic saving
 * and saving by hand both lead through follow, which marks the task as saving, waits for the
 * outcome, stores it, and unless it was an error looks for more to save. The isSaving mark doubles
 * as a lock: while it is set, neither way starts another save of that task. Pictures of saved
 * tasks are read back separately, to be shown.
 */
import { announced } from '../../../base/announce';
import { surroundings } from '../../../base/surroundings';
import { needsOtherFolder } from '../../../tasks/saving/saveResults';
import { noMessage } from '../../../ui/Tone';
import { createPoseAutoSaver, type PoseSaveOutcome, poseFileBaseName } from '../results/createPoseAutoSaver';
import { poseResultSignature, poseResultsOf } from '../results/poseSnapshots';
import { loadSavedPictures } from '../results/savedPictures';
import type { PoseContext } from './createPoseContext';
import { chosenFolder } from './poseDraft';

export type PoseSaving = ReturnType<typeof createPoseSaving>;

/**
 * Saves results into the folder of their order, and reports on the task's card or in the status line. By hand, that of
 * the form takes them when their own doesn't.
 */
export function createPoseSaving({ api, accountScope, get, set, isCurrent }: PoseContext) {
  const saver = createPoseAutoSaver(accountScope, api);
  // An empty outputDir counts as none, so it too falls back on the folder chosen in the form.
  const folderOf = (taskId: string) =>
    get().journal.find(({ mainTaskId }) => mainTaskId === taskId)?.outputDir || chosenFolder(get());

  async function showFiles(taskIds: readonly string[]): Promise<void> {
    const pictures = await loadSavedPictures(accountScope, taskIds);
    // Reads savedTasks after the wait, so that pictures loaded in parallel for other tasks are
    // kept.
    set({ savedTasks: { ...get().savedTasks, ...pictures } });
  }

  // The promise must resolve even when saving fails, with the error as its message. A rejection
  // would skip the second report and leave the task marked as saving.
  async function follow(taskId: string, saving: Promise<PoseSaveOutcome>): Promise<void> {
    const report = (isSaving: boolean, message: PoseSaveOutcome) =>
      set({ saves: { ...get().saves, [taskId]: { isSaving, message, endedAt: surroundings.now() } } });
    report(true, noMessage);
    const message = await saving;
    report(false, message);
    const { shownTaskId, cards } = get();
    if (message.text && (shownTaskId === taskId || !cards.some((card) => card.mainTaskId === taskId)))
      set({ message });
    // The picture may not have been shown yet: the service gives it only for a while.
    if (message.tone === 'success' && saver.isSaved(taskId)) void showFiles([taskId]);
    // The task may have finished while its unverified picture was being saved.
    if (message.tone !== 'error') saveAutomatically(taskId);
  }

  function saveAutomatically(taskId: string): void {
    const { tasks, saves } = get();
    const task = tasks[taskId];
    // saveTask stands last because calling it starts the work. A falsy result means that there is
    // nothing to save, which also ends the repeated calls from follow.
    const saving = task && isCurrent() && !saves[taskId]?.isSaving && saver.saveTask(task, folderOf(taskId));
    const isSilent = !saves[taskId]?.isSaving && !saves[taskId]?.message.text;
    // An error from an earlier attempt is reported only while the task has no message. Once follow
    // has stored its text, the task is no longer silent and the error isn't repeated.
    const earlier = isSilent && task && saver.lastOutcome(task);
    if (saving) void follow(taskId, saving);
    else if (earlier && earlier.tone === 'error') void follow(taskId, Promise.resolve(earlier));
  }

  async function saveByHand(taskId: string, baseName: string, incomplete: string): Promise<void> {
    const { tasks, saves } = get();
    const task = tasks[taskId];
    if (!task || poseResultsOf(task).length === 0 || saves[taskId]?.isSaving) return;
    // Lets the saver ask whether the results are still those it was given. A task that has left
    // the state counts as unchanged.
    const isWanted = () => poseResultSignature(get().tasks[taskId] ?? task) === poseResultSignature(task);
    const saved = (count: number) => `已保存 ${count} 张图片`;
    const saveInto = (outputDir: string) =>
      saver.save(task, { outputDir, baseName, incomplete, isWanted, saved });
    // If the order's folder A can't take the files and the form has B chosen, a second save goes
    // into B, and its outcome is final.
    const saving = saveInto(folderOf(taskId)).then((said) =>
      needsOtherFolder(said) ? saveInto(chosenFolder(get())) : said,
    );
    await follow(
      taskId,
      saving.then((message) => (message.text ? announced('模特换姿', message) : message)),
    );
  }

  return {
    isSaved: saver.isSaved,
    saveAutomatically,

    /** Of these tasks, reports the saved ones as finished without waiting for the service. */
    async showSaved(taskIds: readonly string[]): Promise<void> {
      const saved = taskIds.filter(saver.isSaved);
      // The new record replaces the old one, so tasks outside the list drop out. Pictures already
      // known are kept, and the others get an empty entry until their files are read.
      const { savedTasks } = get();
      set({
        savedTasks: Object.fromEntries(
          saved.map((id) => [id, savedTasks[id] ?? { pictureUrl: '', attempt: 0, savedAt: 0 }]),
        ),
      });
      await showFiles(saved);
    },

    savePoseTaskCard: (taskId: string) =>
      saveByHand(taskId, poseFileBaseName(taskId), '保存未完成，请检查目录后重试'),
    saveCurrentPoseTask(): Promise<void> {
      set({ message: noMessage });
      return saveByHand(get().shownTaskId, 'pose_studio', '保存未完成，请检查保存目录');
    },
  };
}
