/*
 * Carries a local run from waiting to completed on the user's device. A device registers, lists
 * its open runs and claims one, which yields a lease token. With that token it may prepare an
 * upload, confirm it once the file is stored, and finally complete the run. Completing comes last,
 * because a completed run refuses further leased calls.
 */
import { randomUUID } from 'node:crypto';
import { isDeepStrictEqual } from 'node:util';
import type { SignedInCall } from '../http/Call';
import { text } from '../http/read';
import { Refusal } from '../http/refusals';
import { accessRoute, accessState, grantStatus, type LocalRun, runsOf } from './accessState';

/**
 * Reads the device id from the request body, so a run is found only when the account, the run id
 * and the grant's device all match.
 */
function runOf(call: SignedInCall): LocalRun {
  const run = runsOf(call).find(
    ({ id, grant }) => id === call.params.id && grant.deviceId === call.body.device_id,
  );
  if (!run) throw new Refusal('unknownRecord');
  return run;
}

/**
 * Guards the steps after a claim: the token must match, the lease must still run and the run must
 * not be completed. A lease that ends exactly now is already refused.
 */
function leasedRun(call: SignedInCall): LocalRun {
  const run = runOf(call);
  const { lease } = run;
  if (
    !lease ||
    run.completion ||
    lease.token !== call.body.lease_token ||
    lease.expiresAt <= call.state.clock.now()
  )
    throw new Refusal('localRunLease');
  return run;
}

export const localRunRoutes = [
  accessRoute('POST', '/devices', ({ state, account, body }) => {
    accessState(state).devices.add(`${account.id}:${text(body.device_id)}`);
    return { success: true };
  }),

  accessRoute('GET', '/local-runs', (call) => ({
    items: runsOf(call)
      .filter(
        ({ grant, completion }) =>
          !completion &&
          grant.deviceId === call.query.device_id &&
          grantStatus(grant, call.state) === 'active',
      )
      .slice(0, 500)
      .map(({ id, lease, feature_key, operation }) => ({
        id,
        status: lease ? 'claimed' : 'waiting_device',
        feature_key,
        operation,
      })),
  })),

  accessRoute('POST', '/local-runs/:id/claim', (call) => {
    const run = runOf(call);
    // Counted before the refusal below, so a second, refused claim still shows up in the count.
    run.claims += 1;
    // An existing lease blocks a new claim even after it has expired.
    if (run.lease || grantStatus(run.grant, call.state) !== 'active') throw new Refusal('localRunLease');
    // The clock counts in milliseconds, so 1800 seconds become 1,800,000.
    run.lease = { token: randomUUID(), expiresAt: call.state.clock.now() + run.leaseSeconds * 1000 };
    const { id, feature_key, operation, input, lease } = run;
    return {
      id,
      feature_key,
      operation,
      input,
      lease_token: lease.token,
      lease_expires_at: new Date(lease.expiresAt).toISOString(),
      directory_grant_ids: run.directoryIds,
    };
  }),

  accessRoute('POST', '/local-runs/:id/complete', (call) => {
    // Repeating the same body succeeds without a lease check, so a device can retry after a lost
    // reply even when the lease has since expired. A different body for a completed run goes
    // through the lease check and is refused there.
    if (!isDeepStrictEqual(runOf(call).completion, call.body)) leasedRun(call).completion = call.body;
    return { success: true };
  }),

  accessRoute('POST', '/local-runs/:id/upload/prepare', (call) => {
    const { state, account, body } = call;
    const run = leasedRun(call);
    // A new prepare replaces the run's slot, so the intent id of the earlier one is no longer
    // accepted.
    run.slot = state.uploads.prepare(account, text(body.kind), text(body.fileName), text(body.contentType));
    const objectKey = `storage/${run.slot.objectKey}`;
    return {
      intent_id: run.slot.uploadId,
      uploadUrl: `${state.origin}/${objectKey}`,
      objectKey,
      expiresIn: 900,
      allowedUploadHosts: [new URL(state.origin).hostname],
      headers: { 'content-type': run.slot.type },
    };
  }),

  accessRoute('POST', '/local-runs/:id/upload/complete', (call) => {
    const { slot } = leasedRun(call);
    // The intent must be the one prepared last for this run.
    if (!slot || slot.uploadId !== call.body.intent_id) throw new Refusal('unknownRecord');
    const { owner, kind, name, type, stored } = slot;
    // The lease check above comes first, so only a device with a valid lease learns that the file
    // is not there yet.
    if (!stored) throw new Refusal('nothingStored', undefined, { detail: { code: 'upload_not_ready' } });
    // The asset is added once and kept on the slot, so repeated confirmations return the same
    // asset id.
    slot.asset ??= call.state.uploads.addAsset({ owner, kind, name, type, ...stored });
    return {
      intent_id: slot.uploadId,
      status: 'completed',
      asset: { asset_id: slot.asset.id, file_name: name, content_type: type, size: stored.size },
    };
  }),
];
