/*
 * Joins the grant and local run routes with a task history, and adds control routes that start a
 * run and watch it. A run enters the shared state through the control route, is claimed and
 * completed through the local run routes, and is then read back here. Its status is derived from
 * its lease and completion, so nothing has to be kept in step.
 */
import { randomUUID } from 'node:crypto';
import { fields, text, whole } from '../http/read';
import { Refusal } from '../http/refusals';
import type { Subject } from '../Subject';
import { accessRoute, accessState, grantStatus, type LocalRun, runsOf } from './accessState';
import { grantRoutes } from './grantRoutes';
import { localRunRoutes } from './localRunRoutes';

/** A local run as an entry of the task history. */
const requestReply = ({ id, grant, createdAt, feature_key, operation, lease, completion }: LocalRun) => ({
  id,
  agent_request_id: id,
  source: 'external_agent',
  grant_name: grant.name,
  feature_key,
  operation,
  status: completion?.status ?? (lease ? 'claimed' : 'waiting_device'),
  created_at: createdAt,
  result: completion?.result ?? null,
  error: completion?.error ?? null,
});

export const agentAccessSubject: Subject = {
  routes: [
    ...grantRoutes,
    ...localRunRoutes,
    accessRoute('GET', '/requests', (call) => {
      // Paging happens after the reversal, so offset 0 is the newest run. Runs added between two
      // requests push older ones to later offsets.
      const offset = whole(call.query.offset, 0, 0, Infinity);
      const page = runsOf(call)
        .reverse()
        .slice(offset, offset + whole(call.query.limit, 50, 1, 200));
      return { items: page.map(requestReply) };
    }),
    accessRoute('GET', '/requests/:id', (call) => {
      // The search covers the caller's own runs, so another account's run is refused just like an
      // unknown id.
      const run = runsOf(call).find(({ id }) => id === call.params.id);
      if (!run) throw new Refusal('unknownRecord');
      return requestReply(run);
    }),
  ],

  controls(app, current) {
    // There is no signed-in account here, so the owner is found by the username in the body.
    app.post('/agent-access/local-runs', ({ body }) => {
      const state = current();
      const order = fields(body);
      const feature_key = text(order.feature_key);
      const { grants, runs } = accessState(state);
      // Grants are stored newest first, so the newest active one that covers the feature is taken.
      // Its device id then decides which device can claim the run.
      const grant = grants.find(
        (entry) =>
          entry.owner.username === order.username &&
          entry.scopes.includes(feature_key) &&
          grantStatus(entry, state) === 'active',
      );
      if (!grant) throw new Error('No connection covers this feature');
      const id = `run_${randomUUID()}`;
      // The lease length is only noted here, 1800 seconds by default. Its time starts when a
      // device claims the run, so waiting in the queue uses none of it.
      runs.set(id, {
        id,
        grant,
        createdAt: state.clock.stamp(),
        feature_key,
        operation: text(order.operation),
        input: order.input,
        directoryIds: order.directory_grant_ids ?? grant.directoryIds,
        leaseSeconds: Number(order.lease_seconds ?? 1800),
        claims: 0,
      });
      return { id };
    });
    app.get('/agent-access/local-runs/:id', ({ params }) => {
      const run = accessState(current()).runs.get(text(fields(params).id));
      if (!run) throw new Error('No such run');
      return { claims: run.claims, completion: run.completion ?? null };
    });
  },
};
