import { surroundings } from '../../base/surroundings';
import { TASK_STORE_CHANGE_EVENT } from './generationTaskStore';

const CHECK_MS = 1_000;

/**
 * Calls `end` once `isOver`, which is asked at every change of the task list and every second. The returned function
 * gives up.
 */
export function watchUntil(isOver: () => boolean, end: () => void): () => void {
  const { events } = surroundings;
  let cancel = () => {};
  const stop = () => {
    cancel();
    events.removeEventListener(TASK_STORE_CHANGE_EVENT, check);
  };
  const check = () => {
    if (!isOver()) return;
    stop();
    end();
  };
  const checkLater = () => {
    cancel = surroundings.after(CHECK_MS, () => {
      checkLater();
      check();
    });
  };
  events.addEventListener(TASK_STORE_CHANGE_EVENT, check);
  checkLater();
  return stop;
}
