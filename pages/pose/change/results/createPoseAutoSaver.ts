import { POSE_SUCCESS_STATUSES, type PoseTask } from '../../../../contracts/pose/PoseTask';
import { isWithin } from '../../../base/isWithin';
import { keepRecentKeys } from '../../../base/keepRecentKeys';
import { makeScopeGuard } from '../../../base/makeScopeGuard';
import { writeWithReserve } from '../../../base/storageReserve';
import { pageWide, surroundings } from '../../../base/surroundings';
import { isWritten } from '../../../base/writeIfRoom';
import { RESULT_LOST } from '../../../tasks/records/requestStage';
import { detailsAfterTry, meansSourceLost } from '../../../tasks/saving/detailsAfterTry';
import { saveResultsForPreview } from '../../../tasks/saving/saveResults';
import { type Message, noMessage } from '../../../ui/Tone';
import { poseFailure } from '../submit/poseErrors';
import { poseResultsOf } from './poseSnapshots';
import { type PoseResultApi, resolvePoseResultUrl } from './resolvePoseResultUrl';
import { attemptOf, recordSavedPicture, savedAttempt } from './savedPictures';

/** By account and `resultKey`. Outlives a workspace, so that signing in again doesn't save a task a second time. */
const autoSaveRegistry = pageWide(() => ({
  attempted: new Map<string, { outcome: PoseSaveOutcome; triedAt: number }>(),
  inFlight: new Map<string, Promise<PoseSaveOutcome>>(),
}));

const MAX_MARKERS = 2_000;
/** The host answers a repetition with the files that it has, so none is written twice. */
const RETRY_MS = 60_000;

export const poseFileBaseName = (mainTaskId: string): string =>
  `pose_studio_${mainTaskId.replace(/[^\w-]/g, '_')}`;

/** An output that the service generates again is another picture, which must not be taken for the saved one. */
const resultKey = (task: PoseTask): string =>
  attemptOf(task) > 1 ? `${task.mainTaskId}#${attemptOf(task)}` : task.mainTaskId;

export const poseSavedMarkerKey = (accountScope: string, mainTaskId: string): string =>
  `pose:auto-saved:${accountScope}:${mainTaskId}`;

export interface PoseSaveOutcome extends Message {
  /** No file is saved yet: the client goes on trying, or the service has long given no picture. */
  unsaved?: 'retried' | 'lost';
}

interface SaveOrder {
  outputDir: string;
  baseName: string;
  isAutomatic?: boolean;
  /** Words the outcome. */
  saved(count: number): string;
  incomplete: string;
  /** Asked once the addresses are known. */
  isWanted?(): boolean;
}

/** Saves the results of an account's tasks: automatically at most once for each, and by hand on request. */
export function createPoseAutoSaver(accountScope: string, api: PoseResultApi) {
  const { attempted, inFlight } = autoSaveRegistry();
  const isCurrent = makeScopeGuard(accountScope);
  const isSaved = (mainTaskId: string) =>
    surroundings.storage.getItem(poseSavedMarkerKey(accountScope, mainTaskId)) === '1';
  const registryKey = (task: PoseTask) => `${accountScope}:${resultKey(task)}`;

  function failed(task: PoseTask, text: string, isSourceLost: boolean | undefined): PoseSaveOutcome {
    const id = registryKey(task);
    const details = { [RESULT_LOST]: attempted.get(id)?.outcome.unsaved === 'lost' ? 'yes' : '' };
    const unsaved = detailsAfterTry({ id, details }, isSourceLost)[RESULT_LOST] ? 'lost' : 'retried';
    return { text, tone: 'error', unsaved: isSaved(task.mainTaskId) ? undefined : unsaved };
  }

  async function saveResults(task: PoseTask, order: SaveOrder): Promise<PoseSaveOutcome> {
    const { outputDir, baseName, isAutomatic, isWanted = () => true } = order;
    try {
      const images = await Promise.all(
        poseResultsOf(task).map((item) => resolvePoseResultUrl(api, task.mainTaskId, item)),
      );
      if (!isCurrent() || !isWanted()) return noMessage;
      const { complete, savedCount, savedPaths, failureMessage, isSourceLost } = await saveResultsForPreview({
        images,
        outputDir,
        baseName,
        onceFor: resultKey(task),
        saveAgain: !isAutomatic,
      });
      if (!complete) return failed(task, failureMessage || order.incomplete, isSourceLost);
      // Also after a save by hand, or the next start would write a second copy.
      if (POSE_SUCCESS_STATUSES.has(task.status)) {
        writeWithReserve(() => isWritten(poseSavedMarkerKey(accountScope, task.mainTaskId), '1'));
        keepRecentKeys(poseSavedMarkerKey(accountScope, ''), task.mainTaskId, MAX_MARKERS);
        recordSavedPicture(accountScope, task, savedPaths[0] ?? '');
      }
      return { text: order.saved(savedCount), tone: 'success' };
    } catch (error) {
      if (!isCurrent()) return noMessage;
      const { text, reason } = poseFailure(error);
      return failed(task, text, meansSourceLost(reason));
    }
  }

  /** Joins the save of the same results that is under way, if there is one. */
  function save(task: PoseTask, order: SaveOrder): Promise<PoseSaveOutcome> {
    const key = registryKey(task);
    const remember = (outcome: PoseSaveOutcome) => {
      inFlight.delete(key);
      if (outcome.text && POSE_SUCCESS_STATUSES.has(task.status))
        attempted.set(key, { outcome, triedAt: surroundings.now() });
      return outcome;
    };
    const saving = inFlight.get(key) ?? saveResults(task, order).then(remember);
    inFlight.set(key, saving);
    return saving;
  }

  return {
    isSaved,
    save,

    /** How the last save of a finished task ended, also when an earlier sign-in made it. */
    lastOutcome: (task: PoseTask) => attempted.get(registryKey(task))?.outcome,

    /** Null when there is nothing to save automatically, or when that has just failed. */
    saveTask(task: PoseTask, outputDir: string): Promise<PoseSaveOutcome> | null {
      const key = registryKey(task);
      if (!POSE_SUCCESS_STATUSES.has(task.status) || poseResultsOf(task).length === 0) return null;
      const hasNewResults = attemptOf(task) > savedAttempt(accountScope, task.mainTaskId);
      if (isSaved(task.mainTaskId) && !hasNewResults) return null;
      const { outcome, triedAt = 0 } = attempted.get(key) ?? {};
      if (outcome && (outcome.tone !== 'error' || isWithin(RETRY_MS, triedAt)) && !inFlight.has(key))
        return null;
      return save(task, {
        outputDir,
        baseName: poseFileBaseName(task.mainTaskId),
        isAutomatic: true,
        saved: (count) => `已自动保存 ${count} 张图片`,
        incomplete: '自动保存失败，请点击保存结果重试',
      });
    },
  };
}
