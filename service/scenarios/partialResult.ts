import type { Scenario } from './Scenario';

/** The outputs listed in `value`, counted from 0, fail; without a list, the last one. */
export const partialResult: Scenario = {
  on: ['submit'],
  accepted(task, value) {
    task.end.failedOutputs = Array.isArray(value) ? value.map(Number) : [task.outputs.length - 1];
  },
};
