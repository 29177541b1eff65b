import type { Scenario } from './Scenario';

/** The login ends just before the request is looked at. */
export const loginExpired: Scenario = {
  on: 'signedIn',
  before({ state, token }) {
    state.accounts.signOut(token);
  },
};
