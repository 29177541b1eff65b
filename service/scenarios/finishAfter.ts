import type { Scenario } from './Scenario';

/** The task ends at its query number `value`. */
export const finishAfter: Scenario = {
  on: ['submit'],
  accepted(task, value) {
    task.end.afterQueries = Number(value ?? 2);
  },
};
