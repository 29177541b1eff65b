import { Refusal } from '../http/refusals';
import type { Scenario } from './Scenario';

/** The service can't vouch for the task's protocol and takes nothing on. */
export const protocolUnverified: Scenario = {
  on: ['submit'],
  before() {
    throw new Refusal('protocolUnverified', 'scenario');
  },
};
