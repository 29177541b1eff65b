import type { Scenario } from './Scenario';

/** The task's history entry also has the fields of `value`, such as an `output_dir` from another computer. */
export const historyFields: Scenario = {
  on: ['submit'],
  accepted(task, value) {
    task.historyFields = { ...task.historyFields, ...(value as Record<string, unknown>) };
  },
};
