import type { Scenario } from './Scenario';

/** The request is carried out, but half of its reply is missing. */
export const brokenJson: Scenario = {
  on: ['submit'],
  after(answer) {
    const whole = JSON.stringify(answer.body);
    answer.text = whole.slice(0, whole.length / 2);
  },
};
