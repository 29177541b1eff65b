import { Refusal } from '../http/refusals';
import type { Scenario } from './Scenario';

/** The service doesn't know the upload's kind; the client offers the next one. */
export const kindRefused: Scenario = {
  on: ['prepare'],
  before() {
    throw new Refusal('unsupportedKind', 'scenario');
  },
};
