/*
 * Builds a small HTTP server that changes and reads the service's state from outside. Handlers ask
 * `current()` for the state on each request instead of keeping it, because a reset puts a new
 * state in place of the old.
 */
import fastify from 'fastify';
import { fields, text } from './http/read';
import type { ScenarioOrder } from './scenarios/ScenarioBook';
import { toPoints } from './state/points';
import type { ServiceState } from './state/ServiceState';
import { subjects } from './subjects';

/** The address by which tests and people steer the service. Plain http, this computer only; clients never call it. */
export async function startControl(current: () => ServiceState, reset: () => void) {
  const app = fastify({ forceCloseConnections: true });
  const done = { done: true };

  app.post('/scenarios', ({ body }) => {
    current().scenarios.add(body as ScenarioOrder);
    return done;
  });
  app.delete('/scenarios', () => {
    current().scenarios.clear();
    return done;
  });
  app.post('/reset', () => {
    reset();
    return done;
  });
  app.post('/clock', ({ body }) => {
    current().clock.advance(Number(fields(body).advanceSeconds));
    return { now: current().clock.stamp() };
  });

  // With `after=7` only entries whose `n` is above 7 come back, so a caller can fetch just what is
  // new.
  app.get('/log', ({ query }) => ({
    entries: current().log.entries.filter(({ n }) => n > Number(fields(query).after ?? 0)),
  }));
  app.get('/submissions/:clientRequestId', ({ params }) => {
    const { log, submissions } = current();
    const id = text(fields(params).clientRequestId);
    const copies = log.entries.filter((entry) => entry.kind === 'submit' && entry.clientRequestId === id);
    // An unknown id is no error: the answer then holds zeros, null and empty lists.
    const submission = submissions.findAny(id);
    return {
      received: copies.length,
      accepted: submission?.accepted ?? 0,
      taskId: submission?.task?.id ?? null,
      charges: submission?.charges.map(toPoints) ?? [],
      refunds: submission?.refunds.map(toPoints) ?? [],
      bodyDiffers: submission?.bodyDiffers ?? false,
      leaks: copies.flatMap(({ leaks }) => leaks),
    };
  });

  // Fastify takes no new routes once it listens, so this has to come before `listen`.
  for (const subject of subjects) subject.controls?.(app, current);

  // Port 0 lets the system pick a free one, which the caller reads from the returned app.
  await app.listen({ host: '127.0.0.1', port: 0 });
  return app;
}
