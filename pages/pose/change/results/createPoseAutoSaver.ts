import { POSE_SUCCESS_STATUSES, type PoseTask } from '../../../../contracts/pose/PoseTask';
import { makeScopeGuard } from '../../../base/makeScopeGuard';
import { pageWide, surroundings } from '../../../base/surroundings';
import { writeIfRoom } from '../../../base/writeIfRoom';
import { saveResultsForPreview } from '../../../tasks/saving/saveResults';
import { type Message, noMessage } from '../../../ui/Tone';
import { poseErrorText } from '../submit/poseErrors';
import { poseResultsOf } from './poseSnapshots';
import { type PoseResultApi, resolvePoseResultUrl } from './resolvePoseResultUrl';

/** By marker key. Outlives a workspace, so that signing in again doesn't save a task a second time. */
const autoSaveRegistry = pageWide(() => ({
  attempted: new Set<string>(),
  inFlight: new Map<string, Promise<Message>>(),
}));

export const poseFileBaseName = (mainTaskId: string): string =>
  `pose_studio_${mainTaskId.replace(/[^\w-]/g, '_')}`;

export const poseSavedMarkerKey = (accountScope: string, mainTaskId: string): string =>
  `pose:auto-saved:${accountScope}:${mainTaskId}`;

interface SaveOrder {
  outputDir: string;
  baseName: string;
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

  async function saveResults(task: PoseTask, key: string, order: SaveOrder): Promise<Message> {
    const { outputDir, baseName, isWanted = () => true } = order;
    const isFinal = POSE_SUCCESS_STATUSES.has(task.status);
    try {
      const images = await Promise.all(
        poseResultsOf(task).map((item) => resolvePoseResultUrl(api, task.mainTaskId, item)),
      );
      if (!isCurrent() || !isWanted()) return noMessage;
      if (isFinal) attempted.add(key);
      const { complete, savedCount, failureMessage } = await saveResultsForPreview({
        images,
        outputDir,
        baseName,
      });
      if (!complete) return { text: failureMessage || order.incomplete, tone: 'error' };
      // Also after a save by hand, or the next start would write a second copy.
      if (isFinal) writeIfRoom(key, '1');
      return { text: order.saved(savedCount), tone: 'success' };
    } catch (error) {
      if (!isCurrent()) return noMessage;
      if (isFinal) attempted.add(key);
      return { text: poseErrorText(error), tone: 'error' };
    }
  }

  /** Joins the save of the same task that is under way, if there is one. */
  function save(task: PoseTask, order: SaveOrder): Promise<Message> {
    const key = poseSavedMarkerKey(accountScope, task.mainTaskId);
    const saving = inFlight.get(key) ?? saveResults(task, key, order).finally(() => inFlight.delete(key));
    inFlight.set(key, saving);
    return saving;
  }

  return {
    isSaved,
    save,

    /** Null when there is nothing to save automatically. A failed attempt is left to the user. */
    saveTask(task: PoseTask, outputDir: string): Promise<Message> | null {
      const key = poseSavedMarkerKey(accountScope, task.mainTaskId);
      if (!POSE_SUCCESS_STATUSES.has(task.status) || poseResultsOf(task).length === 0) return null;
      if (isSaved(task.mainTaskId) || (attempted.has(key) && !inFlight.has(key))) return null;
      return save(task, {
        outputDir,
        baseName: poseFileBaseName(task.mainTaskId),
        saved: (count) => `已自动保存 ${count} 张图片`,
        incomplete: '自动保存失败，请点击保存结果重试',
      });
    },
  };
}
