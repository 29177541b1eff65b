import type { SignedInCall } from '../http/Call';
import type { Task } from '../state/Task';

/** The task that a query names, moved on by it. */
export function queryTask({ state, account, params, entry }: SignedInCall): Task {
  const task = state.tasks.find(account, params.taskId ?? '');
  entry.clientRequestId = task.clientRequestId;
  state.tasks.query(task);
  return task;
}
