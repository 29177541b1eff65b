/*
 * Decides who may use the bridge and turns each request into one reply. The login is captured at
 * the start and compared again after each long wait, so that work begun under one login is not
 * answered under another. A request passes the check of its origin, then the status or capture
 * route, and its reply or error comes back to be written in one place.
 */
import type { IncomingMessage, ServerResponse } from 'node:http';
import type { HostContext } from '../../bridge/HostContext';
import {
  assertHotCollectorSessionCurrent,
  captureHotCollectorSession,
  type HotCollectorSession,
  hotCollectorBridgeApprovedOrigins,
  isHotCollectorSessionCurrent,
  NOT_LOGGED_IN_MESSAGE,
  SESSION_CHANGED_MESSAGE,
} from '../collectorSession';
import { withBridgeLocalFields } from '../sync/syncResults';
import { type BridgeReply, writeBridgeJson } from './BridgeReply';
import { isExtensionOrigin, requestBridgePairing } from './bridgePairing';
import { captureRoutes } from './captureRoutes';
import { serveCapture } from './serveCapture';

const HEALTH = '/hot-collector/bridge/health';
const STATUS = '/hot-collector/bridge/status';

const sessionChanged: BridgeReply = {
  status: 409,
  body: { detail: 'session_changed', message: SESSION_CHANGED_MESSAGE },
};

/** Answers one request of a browser extension. Never rejects. */
export async function handleHotCollectorBridge(
  host: HostContext,
  request: IncomingMessage,
  response: ServerResponse,
): Promise<void> {
  const reply = await admit(captureHotCollectorSession(host), request, response).catch(
    (error): BridgeReply => {
      console.error('[hot-collector-bridge] request failed', error);
      return { status: 500, body: { detail: 'bridge_error', message: '爆款采集桥接处理失败' } };
    },
  );
  writeBridgeJson(response, reply);
}

/** Any extension may probe the bridge and ask to be paired; everything else needs a pairing. */
async function admit(
  login: HotCollectorSession,
  request: IncomingMessage,
  response: ServerResponse,
): Promise<BridgeReply> {
  // Without an Origin header the value is empty, which is no extension origin and ends in the 403
  // below.
  const { origin = '' } = request.headers;
  // `URL.parse` gives null for a malformed address instead of throwing; the empty path then
  // matches no route. A query is ignored.
  const path = URL.parse(request.url ?? '/', 'http://127.0.0.1')?.pathname ?? '';
  const approved = hotCollectorBridgeApprovedOrigins(login.host);

  if ((path === HEALTH || path === STATUS) && isExtensionOrigin(origin)) {
    if (request.method === 'OPTIONS') {
      // The browser's preflight must succeed before pairing, or the request that opens the dialog
      // would never be sent.
      applyBridgeCors(response, origin, 'GET,OPTIONS');
      return { status: 204 };
    }
    if (request.method === 'GET' && path === HEALTH) {
      applyBridgeCors(response, origin);
      return { status: 200, body: { ok: true, app: 'orvanta-client', feature: 'hot-collector-bridge' } };
    }
    // Waits while the user decides. An approval is added to the same set that `approved` refers
    // to, so the check below sees it.
    if (request.method === 'GET' && !approved.has(origin)) await requestBridgePairing(login.host, origin);
    // The login may have changed while the dialog was open.
    if (!isHotCollectorSessionCurrent(login)) return sessionChanged;
  }
  if (!approved.has(origin)) return { status: 403, body: { detail: 'origin_not_allowed' } };
  applyBridgeCors(response, origin, 'GET,POST,OPTIONS');
  // Browsers may reuse a preflight answer for ten minutes.
  response.setHeader('Access-Control-Max-Age', '600');

  const session = { ...login, origin };
  try {
    const reply = await servePaired(session, request, path);
    // Throws when the login ended while the request was served, so that a finished reply is
    // replaced by the 409 below.
    assertHotCollectorSessionCurrent(session);
    return reply;
  } catch (error) {
    // An error under a login that still holds is a real fault and becomes a 500. Otherwise it is
    // put down to the change of session.
    if (isHotCollectorSessionCurrent(session)) throw error;
    return sessionChanged;
  }
}

async function servePaired(
  session: HotCollectorSession,
  request: IncomingMessage,
  path: string,
): Promise<BridgeReply> {
  if (request.method === 'OPTIONS') return { status: 204 };
  if (request.method === 'GET' && path === STATUS) {
    // A missing login is still a 200, so the extension can tell a client without a login from one
    // that isn't running.
    const login = session.token
      ? { logged_in: true, enabled: true, status: 'enabled' }
      : { logged_in: false, enabled: false, status: 'not_logged_in', message: NOT_LOGGED_IN_MESSAGE };
    return { status: 200, body: withBridgeLocalFields({ connected: true, ...login }) };
  }
  // Gives false for other methods and undefined for unknown paths; both end in a 404.
  const route = request.method === 'POST' && captureRoutes.get(path);
  return route ? serveCapture(route, request, session) : { status: 404, body: { detail: 'not_found' } };
}

function applyBridgeCors(response: ServerResponse, origin: string, methods?: string): void {
  // The allowed origin differs per extension, so `Vary` keeps caches from giving one extension's
  // answer to another.
  response.setHeader('Access-Control-Allow-Origin', origin).setHeader('Vary', 'Origin');
  if (!methods) return;
  response
    .setHeader('Access-Control-Allow-Methods', methods)
    .setHeader('Access-Control-Allow-Headers', 'Content-Type');
}
