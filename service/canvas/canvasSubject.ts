/*
 * Assembles the canvas routes, a scenario that provokes a revision conflict, and control routes to
 * seed and inspect a canvas. Inspection skips the owner check and adds the groups to the document.
 */
import { fields } from '../http/read';
import type { Subject } from '../Subject';
import type { Scenario } from '../scenarios/Scenario';
import { canvasesOf, entryOf } from './Canvas';
import { commitEndedRuns } from './commitEndedRuns';
import { documentOf, documentRoutes } from './documentRoutes';
import { groupRoutes } from './groupRoutes';
import { nodeRoutes } from './nodeRoutes';
import { runRoutes } from './runRoutes';
import { seedCanvas } from './seedCanvas';

/** Another window has changed the canvas just before this change arrives. Runs are met by their path only. */
const revisionConflict: Scenario = {
  on: ['canvasChange'],
  before({ state, params }) {
    const canvas = canvasesOf(state).get(params.canvasId ?? '');
    // If the client expects 4 and the canvas is at 4, this makes it 5, so the change is refused as
    // stale. Nothing else on the canvas differs.
    if (canvas) canvas.revision += 1;
  },
};

export const canvasSubject: Subject = {
  routes: [...documentRoutes, ...nodeRoutes, ...groupRoutes, ...runRoutes],
  scenarios: { revisionConflict },
  controls(app, current) {
    app.post('/canvases', { bodyLimit: 64 * 1024 * 1024 }, ({ body }) => seedCanvas(current(), fields(body)));
    app.get('/canvases/:id', ({ params }) => {
      const canvas = entryOf(canvasesOf(current()), fields(params).id);
      // Without this, a run that ended since the last canvas request would still show as running.
      commitEndedRuns(canvas, current());
      return { ...documentOf(canvas), groups: [...canvas.groups.values()] };
    });
  },
};
