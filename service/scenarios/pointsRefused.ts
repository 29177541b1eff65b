import { Refusal } from '../http/refusals';
import type { Scenario } from './Scenario';

/** The submission is refused for lack of points, whatever the balance. */
export const pointsRefused: Scenario = {
  on: ['submit'],
  before() {
    throw new Refusal('pointsShort', 'scenario');
  },
};
