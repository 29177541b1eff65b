import { Refusal } from '../http/refusals';
import type { Scenario } from './Scenario';

/** The pictures that a request names are gone and must be uploaded again. */
export const assetLost: Scenario = {
  on: ['submit'],
  before() {
    throw new Refusal('assetUnknown', 'scenario');
  },
};
