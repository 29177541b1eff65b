import { dropConnection, type Scenario } from './Scenario';

/** The request is carried out and charged, but its reply never arrives. */
export const replyLost: Scenario = {
  on: ['submit'],
  after() {
    throw dropConnection;
  },
};
