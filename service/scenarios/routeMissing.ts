import { Refusal } from '../http/refusals';
import type { Scenario } from './Scenario';

/** An older service that doesn't know the route yet; without a path, the lookup by request id. */
export const routeMissing: Scenario = {
  on: ['lookup'],
  before() {
    throw new Refusal('noSuchRoute', 'scenario');
  },
};
