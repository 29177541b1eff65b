import fastify from 'fastify';
import { isRecord, text } from './http/read';
import type { ScenarioOrder } from './scenarios/ScenarioBook';
import { toHundredths, toPoints } from './state/points';
import type { ServiceState } from './state/ServiceState';
import { taskStatuses } from './state/Task';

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
  app.post('/notices', ({ body }) => current().notices.add(fields(body)));

  app.patch('/accounts/:username', ({ params, body }) => {
    const account = current().accounts.named(fields(params).username as string);
    if (!account) throw new Error('No such account');
    const { image, video, dailyLimit, singleTaskLimit } = fields(body);
    if (image !== undefined) account.wallets.image = toHundredths(Number(image));
    if (video !== undefined) account.wallets.video = toHundredths(Number(video));
    if (dailyLimit !== undefined) account.dailyLimit = limit(dailyLimit);
    if (singleTaskLimit !== undefined) account.singleTaskLimit = limit(singleTaskLimit);
    return done;
  });
  app.patch('/prices', ({ body }) => {
    for (const [model, tiers] of Object.entries(fields(body))) current().prices.change(model, fields(tiers));
    return done;
  });
  app.patch('/tasks/:id', ({ params, body }) => {
    const { tasks } = current();
    const task = tasks.findAny(fields(params).id as string);
    if (!task) throw new Error('No such task');
    const status = taskStatuses.find((known) => known === fields(body).status);
    if (!status) throw new Error(`No such status; there are: ${taskStatuses.join(', ')}`);
    tasks.finish(task, status);
    return { status: task.status, charged: toPoints(task.charged), refunded: toPoints(task.refunded) };
  });

  app.get('/log', ({ query }) => ({
    entries: current().log.entries.filter(({ n }) => n > Number(fields(query).after ?? 0)),
  }));
  app.get('/submissions/:clientRequestId', ({ params }) => {
    const { log, submissions } = current();
    const id = text(fields(params).clientRequestId);
    const copies = log.entries.filter((entry) => entry.kind === 'submit' && entry.clientRequestId === id);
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

  await app.listen({ host: '127.0.0.1', port: 0 });
  return app;
}

const fields = (value: unknown): Record<string, unknown> => (isRecord(value) ? value : {});
const limit = (points: unknown) => (points === null ? null : toHundredths(Number(points)));
