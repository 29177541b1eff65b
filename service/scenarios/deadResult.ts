import { Refusal } from '../http/refusals';
import type { Scenario } from './Scenario';

/** The address of a result leads nowhere. */
export const deadResult: Scenario = {
  on: ['result'],
  before() {
    throw new Refusal('noSuchRoute', 'scenario');
  },
};
