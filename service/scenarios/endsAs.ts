import type { TaskStatus } from '../state/Task';
import type { Scenario } from './Scenario';

/** The task comes to this end, and its points go back where the end brings nothing. */
export const endsAs = (status: TaskStatus): Scenario => ({
  on: ['submit'],
  accepted(task) {
    task.end.status = status;
  },
});
