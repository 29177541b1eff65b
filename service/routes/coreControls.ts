/*
 * Lets a test or an operator change the running service: add notices, set balances, limits and
 * prices, and settle tasks. Each handler calls current() for itself, so it works on the state of
 * that moment and not on the one present at registration.
 */
import type { FastifyInstance } from 'fastify';
import { fields } from '../http/read';
import { toHundredths, toPoints } from '../state/points';
import type { ServiceState } from '../state/ServiceState';
import { taskStatuses } from '../state/Task';

export function coreControls(app: FastifyInstance, current: () => ServiceState): void {
  const done = { done: true };

  app.post('/notices', ({ body }) => current().notices.add(fields(body)));

  app.patch('/accounts/:username', ({ params, body }) => {
    const account = current().accounts.named(fields(params).username as string);
    if (!account) throw new Error('No such account');
    // Fields left out stay as they are. For the limits null is a value of its own, and differs
    // from leaving the field out.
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
    // Finding the status in the list also gives it its type; an unknown one is answered with the
    // possible names.
    const status = taskStatuses.find((known) => known === fields(body).status);
    if (!status) throw new Error(`No such status; there are: ${taskStatuses.join(', ')}`);
    tasks.finish(task, status);
    return { status: task.status, charged: toPoints(task.charged), refunded: toPoints(task.refunded) };
  });
}

/**
 * Number(null) is 0, so without this test lifting a limit would set it to zero points.
 */
const limit = (points: unknown) => (points === null ? null : toHundredths(Number(points)));
