import type { Scenario } from './Scenario';

/** Another device takes this one's place just before the request is looked at. */
export const deviceReplaced: Scenario = {
  on: 'signedIn',
  before({ state, token }) {
    state.accounts.replaceDevice(token);
  },
};
