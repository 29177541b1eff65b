import { isRecord, text } from '../http/read';
import { Refusal } from '../http/refusals';
import type { Subject } from '../Subject';
import { toPoints } from '../state/points';
import { assetRoutes, assetUploadRoute } from './assetRoutes';
import { mannequinRoutes } from './mannequinRoutes';
import { poseState } from './poseState';
import { taskRoutes } from './taskRoutes';

export const poseSubject = {
  routes: [...assetRoutes, ...mannequinRoutes, ...taskRoutes],
  storageRoutes: [assetUploadRoute],
  scenarios: {
    /** The address of a mannequin has expired when it is given out. */
    accessExpired: { on: { path: /^\/client\/pose\/mannequin\/.*\/access$/ } },
    /** The request is admitted and charged, but the reply names no task yet. Lookups need `match.path`. */
    poseHeld: {
      on: { path: /^\/client\/pose\/generate$/ },
      after(answer, { entry }) {
        answer.body = { status: 'needs_reconcile', task_id: null, client_request_id: entry.clientRequestId };
      },
    },
    /** The library has `value` templates; order it with `times` 0. */
    poseLibrarySize: { on: { path: /^\/client\/pose\/templates$/ } },
    /** The request is never admitted, and its lookup says so. */
    posePrecheckRejected: {
      on: { path: /^\/client\/pose\/generate$/ },
      before({ state, token, body }) {
        const account = state.accounts.signedIn(token);
        poseState({ state, account }).precheckRejected.add(text(body.clientRequestId));
        throw new Refusal('posePrecheckRejected', 'scenario');
      },
    },
    preparationFailed: { on: { path: /^\/client\/pose\/mannequin\/prepare$/ } },
    preparationNotReady: {
      on: { path: /^\/client\/pose\/mannequin\/confirm$/ },
      before() {
        throw new Refusal('preparationNotReady', 'scenario');
      },
    },
  },
  controls(app, current) {
    app.get('/pose/confirmations/:username', ({ params }) => {
      const state = current();
      const account = state.accounts.named(isRecord(params) ? text(params.username) : '');
      if (!account) throw new Error('No such account');
      return [...poseState({ state, account }).confirmations.values()].map(({ preparation, charged }) => ({
        referenceAssetId: preparation.asset.assetId,
        charged: toPoints(charged),
      }));
    });
  },
} satisfies Subject;
