/*
 * Lets an account create, list and revoke grants, and read the capabilities they can draw on. A
 * new grant is built first, then checked as a whole, and stored only when no check fails. Lookups
 * go through the caller's own grants, so a foreign id is refused as unknown.
 */
import { randomUUID } from 'node:crypto';
import type { SignedInCall } from '../http/Call';
import { text } from '../http/read';
import { Refusal } from '../http/refusals';
import type { ServiceState } from '../state/ServiceState';
import { accessCapabilities, features, limits, mcpUrl } from './accessCapabilities';
import { accessRoute, accessState, type Grant, grantStatus } from './accessState';

const grantsOf = ({ state, account }: SignedInCall) =>
  accessState(state).grants.filter(({ owner }) => owner === account);

/** Local runs cost nothing, so the whole budget always remains. */
const grantReply = (grant: Grant, state: ServiceState) => ({
  id: grant.id,
  name: grant.name,
  status: grantStatus(grant, state),
  scopes: grant.scopes,
  spent_points: '0',
  reserved_points: '0',
  remaining_points: grant.budget,
  expires_at: new Date(grant.expiresAt).toISOString(),
});

function createGrant(call: SignedInCall) {
  const { state, account, body } = call;
  // Anything but a list becomes an empty one, which the scopes check below refuses.
  const scopes: string[] = Array.isArray(body.scopes) ? body.scopes : [];
  // Each feature matches at most once, so an unknown, disabled or repeated key leaves this list
  // shorter than scopes. For example, white given twice yields 1 against 2 and is refused.
  const chosen = features.filter(({ key, enabled }) => enabled && scopes.includes(key));
  // A value that is no number becomes NaN, which fails both comparisons of the range check.
  const days = Number(body.expires_days);
  const grant: Grant = {
    id: `grant_${randomUUID()}`,
    owner: account,
    name: text(body.name),
    scopes,
    budget: text(body.max_total_points),
    expiresAt: state.clock.now() + days * 86_400_000,
    revoked: false,
    deviceId: text(body.device_id),
    directoryIds: body.directory_grant_ids ?? [],
  };
  // A grant with any local operation needs a device this account has registered, while a purely
  // cloud grant needs none. The new grant is not yet counted among the active ones, so 19 leave
  // room for one more and 20 do not. Revoked and expired grants free their places.
  const checks = {
    name: grant.name !== '',
    scopes: chosen.length > 0 && chosen.length === scopes.length,
    max_total_points: Number(grant.budget) > 0,
    expires_days: days >= 1 && days <= limits.max_expires_days,
    device_id:
      chosen.every((feature) => feature.execution_location === 'cloud') ||
      accessState(state).devices.has(`${account.id}:${grant.deviceId}`),
    max_grants:
      grantsOf(call).filter((other) => grantStatus(other, state) === 'active').length < limits.max_grants,
  };
  // The order of the keys above decides which field is reported when several are wrong.
  for (const [field, isValid] of Object.entries(checks)) if (!isValid) throw new Refusal('badRequest', field);
  // Adding at the front keeps the newest-first order that the choice of a grant for a local run
  // relies on.
  accessState(state).grants.unshift(grant);
  return {
    grant: grantReply(grant, state),
    connection: { mcp_url: mcpUrl(state) },
    secret: `agent_secret_${randomUUID()}`,
  };
}

export const grantRoutes = [
  accessRoute('GET', '/capabilities', ({ state }) => accessCapabilities(state)),
  accessRoute('GET', '/grants', (call) => ({
    items: grantsOf(call).map((grant) => grantReply(grant, call.state)),
  })),
  accessRoute('POST', '/grants', createGrant),
  accessRoute('DELETE', '/grants/:id', (call) => {
    const grant = grantsOf(call).find(({ id }) => id === call.params.id);
    if (!grant) throw new Refusal('unknownRecord');
    // The grant stays in the list as revoked, so revoking it again also succeeds.
    grant.revoked = true;
    return { success: true };
  }),
];
