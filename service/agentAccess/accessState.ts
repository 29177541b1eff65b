/*
 * Keeps the grants, registered devices and local runs of a service state, with the lookups the
 * access routes share. A run holds its grant object itself, and the grant holds its owner, so
 * revoking a grant shows at once on its runs.
 */
import type { Route, SignedInCall } from '../http/Call';
import type { Account } from '../state/Accounts';
import type { ServiceState } from '../state/ServiceState';
import { subjectState } from '../state/subjectState';
import type { Slot } from '../state/Uploads';

export interface Grant {
  id: string;
  owner: Account;
  name: string;
  scopes: string[];
  budget: string;
  expiresAt: number;
  revoked: boolean;
  deviceId: string;
  directoryIds: unknown;
}

export interface LocalRun {
  id: string;
  grant: Grant;
  createdAt: string;
  feature_key: string;
  operation: string;
  input: unknown;
  directoryIds: unknown;
  leaseSeconds: number;
  /**
   * Counts refused claims too, because it is raised before the claim is checked.
   */
  claims: number;
  /**
   * Stays set after it expires, so its presence means claimed, not still valid.
   */
  lease?: { token: string; expiresAt: number };
  slot?: Slot;
  completion?: Record<string, unknown>;
}

export const accessState = subjectState(() => ({
  /** Newest first. */
  grants: [] as Grant[],
  /** Account id and device id, joined by a colon. */
  devices: new Set<string>(),
  runs: new Map<string, LocalRun>(),
}));

/**
 * Revocation wins over expiry, and a grant counts as expired from the very millisecond of
 * expiresAt.
 */
export const grantStatus = (grant: Grant, { clock }: ServiceState) =>
  grant.revoked ? 'revoked' : grant.expiresAt <= clock.now() ? 'expired' : 'active';

/**
 * Owners are compared by object identity. The new array runs from oldest to newest.
 */
export const runsOf = ({ state, account }: SignedInCall): LocalRun[] =>
  [...accessState(state).runs.values()].filter(({ grant }) => grant.owner === account);

export const accessRoute = (
  method: Route['method'],
  path: string,
  handle: (call: SignedInCall) => unknown,
): Route => ({
  method,
  path: `/client/agent-access${path}`,
  form: 'bare',
  handle,
});
