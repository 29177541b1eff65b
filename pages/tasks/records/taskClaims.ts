import { pageWide } from '../../base/surroundings';

/**
 * Locks on polling a request and on saving its results, so that no two parts of the page do so at once. A claim lasts
 * until it is released or the page ends.
 */

const followed = pageWide(() => new Set<string>());
const saving = pageWide(() => new Set<string>());

/**
 * Every page holds this from just before it sends a request until the results are saved: first under the record's
 * id, then also under the service's task id. Whoever doesn't get it leaves the task alone.
 */
export function acquireBatchPollTask(id: string): boolean {
  if (!id || followed().has(id)) return false;
  followed().add(id);
  return true;
}

export const isTaskClaimed = (id: string): boolean => followed().has(id);

export const releaseBatchPollTask = (id: string): void => void followed().delete(id);

const saveName = (accountScope: string, taskId: string) => JSON.stringify([accountScope, taskId]);

export function claimResultSave(accountScope: string, taskId: string): boolean {
  const name = saveName(accountScope, taskId);
  if (saving().has(name)) return false;
  saving().add(name);
  return true;
}

export const releaseResultSave = (accountScope: string, taskId: string): void =>
  void saving().delete(saveName(accountScope, taskId));

/**
 * Claims a record's save under its own id and, once there is one, its task's: whoever began before the service named
 * the task is found too. Several records can have one result each of a task. Gives what releases the claim, or nothing
 * while somebody else is saving it.
 */
export function claimTaskSave(
  accountScope: string,
  { id, taskId = id, resultIndex }: { id: string; taskId?: string; resultIndex?: number },
): (() => void) | null {
  const names = [...new Set([id, resultIndex ? `${taskId}#${resultIndex}` : taskId])];
  const claimed = names.filter((name) => claimResultSave(accountScope, name));
  const release = () => {
    for (const name of claimed) releaseResultSave(accountScope, name);
  };
  if (claimed.length === names.length) return release;
  release();
  return null;
}
