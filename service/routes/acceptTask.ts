import type { SignedInCall } from '../http/Call';
import type { Task, TaskOrder } from '../state/Task';

/** Takes on a submission, and lets the scenarios that apply decide what becomes of it. */
export function acceptTask({ state, account, scenarios }: SignedInCall, order: TaskOrder): Task {
  const task = state.tasks.accept(account, order);
  for (const { scenario, value } of scenarios) scenario.accepted?.(task, value, order.pictures);
  return task;
}
