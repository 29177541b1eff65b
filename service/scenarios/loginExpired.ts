import { setTimeout as wait } from 'node:timers/promises';
import type { Scenario } from './Scenario';

/** The login ends just before the request is looked at, which happens `value` seconds later. */
export const loginExpired: Scenario = {
  on: 'signedIn',
  async before({ state, token }, value) {
    state.accounts.signOut(token);
    if (value) await wait(Number(value) * 1000, undefined, { ref: false });
  },
};
