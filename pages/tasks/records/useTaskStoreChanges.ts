import { useEffect, useReducer } from 'react';
import { surroundings } from '../../base/surroundings';
import { TASK_STORE_CHANGE_EVENT } from './generationTaskStore';

/** Counts up whenever the stored tasks may have changed, also by another window. */
export function useTaskStoreChanges() {
  const [changes, changed] = useReducer((count: number) => count + 1, 0);
  useEffect(() => {
    const { events } = surroundings;
    const names = [TASK_STORE_CHANGE_EVENT, 'storage'];
    for (const name of names) events.addEventListener(name, changed);
    // What was written between the first drawing and now.
    changed();
    return () => {
      for (const name of names) events.removeEventListener(name, changed);
    };
  }, []);
  return [changes, changed] as const;
}
