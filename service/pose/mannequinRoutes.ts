/*
 * Turns a reference photo into a mannequin in two steps and hands out addresses for the pictures.
 * `prepare` stores a preparation under the client's request id, a query moves it on to ready or
 * failed, and `confirm` charges for it and puts a receipt on the photo's asset. With that receipt,
 * or with a template id, `grantAccess` records which figure a path stands for, and the open route
 * at the end serves that path. Preparations and confirmations live in the pose state, granted
 * paths in a map that belongs to the service state.
 */
import { alreadySent, type Route, type SignedInCall } from '../http/Call';
import { text } from '../http/read';
import { Refusal } from '../http/refusals';
import { orderedValue } from '../scenarios/ScenarioBook';
import { toPoints } from '../state/points';
import { subjectState } from '../state/subjectState';
import { findPoseAsset } from './assetRoutes';
import {
  figureOfDigest,
  figureOfTemplate,
  mannequinCondition,
  mannequinPng,
  templateIndex,
} from './poseFigures';
import { type Confirmation, digestOf, type Preparation, poseState } from './poseState';

const prefix = '/client/pose/mannequin';
const confirmationPrice = 30;

/** The figure behind each signed address that was given out, by its path. */
const grantedFigures = subjectState(() => new Map<string, string>());

const get = (path: string, handle: (call: SignedInCall) => unknown): Route => ({
  method: 'GET',
  path: `${prefix}/${path}`,
  form: 'wrappable',
  handle,
});

export const mannequinRoutes: Route[] = [
  { method: 'POST', path: `${prefix}/prepare`, form: 'wrappable', handle: prepare },
  {
    method: 'POST',
    path: `${prefix}/confirm`,
    form: 'wrappable',
    kind: 'submit',
    handle: confirm,
    // Repeats the refusal's `error_code` as `code`. For a refusal without one the value is
    // undefined, which JSON leaves out.
    refused: (_call, { body }) => ({ code: body.error_code }),
  },
  get('preparations/:id', (call) => queryPreparation(preparationWithId(call, call.params.id))),
  get('preparations/by-request/:id', (call) =>
    queryPreparation(poseState(call).preparations.get(call.params.id ?? '')),
  ),
  get('confirmations/by-request/:id', (call) =>
    confirmationReply(found(poseState(call).confirmations.get(call.params.id ?? ''))),
  ),
  get('receipts/:id/access', (call) => {
    const conditionReceiptId = call.params.id;
    // Receipts have no index of their own; they are found through the asset that carries them, so
    // deleting the asset ends access by its receipt.
    const asset = [...poseState(call).assets.values()].find(
      (each) => each.conditionReceiptId === conditionReceiptId,
    );
    const access = grantAccess(call, call.account.id, figureOfDigest(found(asset).sha256));
    return { source: 'custom', conditionReceiptId, ...access };
  }),
  get('templates/:id/access', (call) => {
    const templateId = call.params.id ?? '';
    const access = grantAccess(call, 'templates', figureOfTemplate(found(templateIndex(templateId))));
    return { source: 'template', templateId, ...access };
  }),
  {
    method: 'GET',
    path: '/kivo/pose/:owner/mannequin/:name',
    form: 'bare',
    open: true,
    kind: 'result',
    async handle({ state, entry, reply }) {
      // `entry.path` comes without the query string, just as `grantAccess` stores its keys. With
      // the query left on, no lookup would match.
      const picture = await mannequinPng(found(grantedFigures(state).get(entry.path)));
      reply.type('image/png').send(picture);
      return alreadySent;
    },
  },
];

function found<Value>(value: Value | null | undefined): Value {
  // Compares with null and undefined, not for truthiness: `pose_t0000` has index 0, which is a
  // valid find.
  if (value === null || value === undefined) throw new Refusal('noSuchRoute', 'no such mannequin record');
  return value;
}

function requestIdOf({ body, request, entry }: SignedInCall): string {
  // `openCall` looks for other field names, so the id is written to the log here, and before the
  // check, so that a refused request shows it too.
  entry.clientRequestId = text(body.clientRequestId);
  if (request.headers['x-pose-mannequin-contract'] !== '2' || !entry.clientRequestId) {
    throw new Refusal('badRequest', 'no contract header or request id');
  }
  return entry.clientRequestId;
}

/**
 * The map is keyed by client request id, so finding a preparation by its own id means walking the
 * values.
 */
const preparationWithId = (call: SignedInCall, id: unknown) =>
  [...poseState(call).preparations.values()].find(({ preparationId }) => preparationId === id);

/** A preparation has ended at its first query. */
function preparationStatus({ queries, fails }: Preparation): string {
  if (queries === 0) return 'processing';
  return fails ? 'failed' : 'ready';
}

function preparationReply(preparation: Preparation) {
  const { preparationId, clientRequestId, asset } = preparation;
  const status = preparationStatus(preparation);
  return {
    preparationId,
    clientRequestId,
    referenceAssetId: asset.assetId,
    status,
    ...mannequinCondition,
    chargedPoints: '0.00',
    ...(status === 'ready' && { conditionAssetId: `pma_${asset.assetId}` }),
  };
}

function queryPreparation(known: Preparation | undefined) {
  const preparation = found(known);
  // Counted before the reply is built: `prepare` answers `processing` at 0 queries, and the first
  // query raises that to 1 and already reports `ready` or `failed`.
  preparation.queries += 1;
  return preparationReply(preparation);
}

function prepare(call: SignedInCall) {
  const clientRequestId = requestIdOf(call);
  const { preparations } = poseState(call);
  // A repeated request id gets the stored preparation back. The right side of `??` then doesn't
  // run, so the photo isn't looked up again and no `preparationFailed` order is asked for.
  const preparation = preparations.get(clientRequestId) ?? {
    preparationId: `pmp_${digestOf(call.account.id, clientRequestId)}`,
    clientRequestId,
    asset: findPoseAsset(call, text(call.body.referenceAssetId)),
    queries: 0,
    fails: orderedValue(call, 'preparationFailed') !== null,
  };
  preparations.set(clientRequestId, preparation);
  return preparationReply(preparation);
}

function confirmationReply({ clientRequestId, preparation, conditionReceiptId, charged }: Confirmation) {
  // The order matters: the spread brings the preparation's request id and a charge of `0.00`, and
  // the fields after it replace both.
  return {
    ...preparationReply(preparation),
    clientRequestId,
    conditionReceiptId,
    cached: charged === 0,
    chargedPoints: toPoints(charged).toFixed(2),
  };
}

/** A photo that has a mannequin already is answered from it, free of charge. */
function confirm(call: SignedInCall) {
  const clientRequestId = requestIdOf(call);
  const { confirmations } = poseState(call);
  // Looked up before anything else, so a repeated confirmation returns the first result, with its
  // original charge, and spends nothing more.
  const earlier = confirmations.get(clientRequestId);
  if (earlier) return confirmationReply(earlier);
  const preparation = preparationWithId(call, call.body.preparationId);
  if (!preparation) throw new Refusal('unknownRecord', 'no such preparation');
  // Also refuses a preparation that failed or that has not been queried yet.
  if (preparationStatus(preparation) !== 'ready') throw new Refusal('preparationNotReady');
  const { asset } = preparation;
  // Must be worked out before the receipt is set below. The first confirmation of a photo costs
  // 30; a later one under another request id finds the receipt, costs 0 and is reported as
  // `cached`.
  const charged = asset.conditionReceiptId ? 0 : confirmationPrice;
  // If spending throws, the asset has no new receipt and no confirmation is stored, so a retry
  // starts afresh.
  call.state.accounts.spend(call.account, 'image', charged);
  asset.conditionReceiptId ??= `pm_${digestOf(preparation.preparationId)}`;
  const confirmation = {
    clientRequestId,
    preparation,
    conditionReceiptId: asset.conditionReceiptId,
    charged,
  };
  confirmations.set(clientRequestId, confirmation);
  return confirmationReply(confirmation);
}

function grantAccess(call: SignedInCall, owner: number | 'templates', figure: string) {
  // Depends only on owner and id, so asking again gives the same path and overwrites its map
  // entry.
  const name = digestOf(owner, call.params.id);
  const path = `/kivo/pose/${owner}/mannequin/${name}.png`;
  grantedFigures(call.state).set(path, figure);
  // Under `accessExpired` the reply carries an expiry five minutes in the past.
  const lifeMs = orderedValue(call, 'accessExpired') === null ? 5 * 60_000 : -5 * 60_000;
  return {
    assetId: `pma_${name}`,
    ...mannequinCondition,
    // Real time: the client compares it with its own clock, which a test doesn't move.
    expiresAt: new Date(Date.now() + lifeMs).toISOString(),
    url: `${call.state.origin}${path}?versionId=1&x-oss-signature=${digestOf(path)}`,
  };
}
