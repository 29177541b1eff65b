import { pageWide, surroundings } from '../../base/surroundings';
import { writeIfRoom } from '../../base/writeIfRoom';

/** Whether a task list has lost records that its user wasn't told about. Paid pictures may be among them. */

const markKey = (listKey: string): string => `${listKey}:lost`;

/** Also in memory, for when storage has no room for the mark. */
const lost = pageWide(() => new Set<string>());

export function markTasksLost(listKey: string): void {
  lost().add(listKey);
  writeIfRoom(markKey(listKey), '1');
}

export const areTasksLost = (listKey: string): boolean =>
  lost().has(listKey) || surroundings.storage.getItem(markKey(listKey)) !== null;

export function clearTasksLost(listKey: string): void {
  lost().delete(listKey);
  surroundings.storage.removeItem(markKey(listKey));
}
