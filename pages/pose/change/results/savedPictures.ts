import type { PoseTask } from '../../../../contracts/pose/PoseTask';
import { asPlainObject } from '../../../../contracts/values/records';
import { keepRecentKeys } from '../../../base/keepRecentKeys';
import { readStoredJson } from '../../../base/readStoredJson';
import { surroundings } from '../../../base/surroundings';
import { writeIfRoom } from '../../../base/writeIfRoom';
import { localPreviewUrls } from '../../../tasks/saving/saveResults';

/** What this computer knows of a task whose results it has saved. */
export interface SavedPoseTask {
  /** Of the first result; empty when the file isn't known. */
  pictureUrl: string;
  attempt: number;
  savedAt: number;
}

const MAX_PICTURES = 300;

const keyOf = (accountScope: string, mainTaskId: string) =>
  `pose:saved-picture:${accountScope}:${mainTaskId}`;

/** Rises when the service generates an output again, which makes the saved picture an old one. */
export const attemptOf = ({ subTasks }: PoseTask): number =>
  Math.max(0, ...subTasks.map(({ attemptCount = 0 }) => attemptCount));

export function recordSavedPicture(accountScope: string, task: PoseTask, path: string): void {
  const record = { path, attempt: attemptOf(task), savedAt: surroundings.now() };
  writeIfRoom(keyOf(accountScope, task.mainTaskId), JSON.stringify(record));
  keepRecentKeys(keyOf(accountScope, ''), task.mainTaskId, MAX_PICTURES);
}

/** Infinite when it isn't known, so that nothing is saved twice. */
export function savedAttempt(accountScope: string, mainTaskId: string): number {
  const { attempt = Infinity } = asPlainObject(readStoredJson(keyOf(accountScope, mainTaskId)));
  return Number(attempt);
}

/** By task id, with an entry for each of the given tasks. */
export async function loadSavedPictures(
  accountScope: string,
  taskIds: readonly string[],
): Promise<Record<string, SavedPoseTask>> {
  const records = taskIds.map((id) => asPlainObject(readStoredJson(keyOf(accountScope, id))));
  const urls = await localPreviewUrls(records.map(({ path }) => String(path ?? ''))).catch(() => []);
  return Object.fromEntries(
    taskIds.map((id, index) => {
      const { attempt = 0, savedAt = 0 } = records[index] ?? {};
      return [id, { pictureUrl: urls[index] ?? '', attempt: Number(attempt), savedAt: Number(savedAt) }];
    }),
  );
}
