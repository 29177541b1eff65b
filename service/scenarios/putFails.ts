import { Refusal } from '../http/refusals';
import type { Scenario } from './Scenario';

/** Storage doesn't take the bytes. */
export const putFails: Scenario = {
  on: ['storage'],
  before() {
    throw new Refusal('storageFailed', 'scenario');
  },
};
