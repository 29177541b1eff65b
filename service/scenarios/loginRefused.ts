import { Refusal } from '../http/refusals';
import type { Scenario } from './Scenario';

/** Signing in fails: `value` is password or devices. */
export const loginRefused: Scenario = {
  on: ['login'],
  before(_call, value) {
    throw new Refusal(value === 'devices' ? 'tooManyDevices' : 'wrongPassword', 'scenario');
  },
};
