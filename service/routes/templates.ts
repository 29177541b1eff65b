/*
 * Answers the template list as empty, with the service clock's current time.
 */
import type { Route } from '../http/Call';

export const templateRoutes: Route[] = [
  {
    method: 'GET',
    path: '/client/templates',
    form: 'wrappable',
    handle: ({ state }) => ({ templates: [], server_time: state.clock.stamp() }),
  },
];
