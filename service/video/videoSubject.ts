/*
 * Joins the route lists of the video modules into one subject, in the order written here.
 */
import type { Subject } from '../Subject';
import { modelRoutes } from './modelRoutes';
import { scriptRoutes } from './scriptRoutes';
import { tolmoRoutes } from './tolmoRoutes';
import { toolRoutes } from './toolRoutes';

export const videoSubject: Subject = {
  routes: [...modelRoutes, ...scriptRoutes, ...tolmoRoutes, ...toolRoutes],
};
