import type { FastifyInstance } from 'fastify';
import type { Route } from './http/Call';
import type { Scenario } from './scenarios/Scenario';
import type { ServiceState } from './state/ServiceState';

/** What one folder adds to the practice service. Its own state comes from `subjectState`. */
export interface Subject {
  routes: Route[];
  /** Routes that take their body as a stream of bytes, whatever its type. */
  storageRoutes?: Route[];
  /** By the name that they are ordered with. */
  scenarios?: Record<string, Scenario>;
  /** Adds endpoints to the control address. */
  controls?(app: FastifyInstance, current: () => ServiceState): void;
}
