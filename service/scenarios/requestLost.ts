import { dropConnection, type Scenario } from './Scenario';

/** The connection breaks before the service has done anything. */
export const requestLost: Scenario = {
  on: ['submit'],
  before() {
    throw dropConnection;
  },
};
