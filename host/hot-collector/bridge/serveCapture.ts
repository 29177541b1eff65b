import type { IncomingMessage } from 'node:http';
import { asPlainObject } from '../../../contracts/values/records';
import {
  assertHotCollectorSessionCurrent,
  type HotCollectorSession,
  NOT_LOGGED_IN_MESSAGE,
} from '../collectorSession';
import { hotProductPayloadItems, isSensitiveKey } from '../localFields';
import { type BridgeReply, bridgeRefusal } from './BridgeReply';
import type { CaptureRoute } from './captureRoutes';

const hotCollectorMaxBridgeBodyBytes = 50 * 1024 * 1024;
/** Far more than any ranking has. Short rows would pass the byte limit by the million. */
const MOST_ROWS = 100_000;

/** Checks a posted batch and passes it to its route. The extension may never send a login or browser session. */
export async function serveCapture(
  route: CaptureRoute,
  request: IncomingMessage,
  session: HotCollectorSession,
): Promise<BridgeReply> {
  if (request.headers.authorization || request.headers['proxy-authorization']) {
    return bridgeRefusal(400, 'authorization_not_allowed', '插件不允许提交 Authorization');
  }
  if (!session.token) return bridgeRefusal(401, 'not_logged_in', NOT_LOGGED_IN_MESSAGE);

  const bytes = await readBridgeBody(request);
  if (!bytes) return bridgeRefusal(413, 'request_body_too_large', route.tooLarge);
  let body: unknown;
  try {
    body = JSON.parse(bytes.toString('utf8').trim() || '{}');
  } catch {
    return bridgeRefusal(400, 'invalid_json', route.invalidJson);
  }
  assertHotCollectorSessionCurrent(session);

  const keys = keysAtAnyDepth(body);
  if (keys.some((key) => key.toLowerCase() === 'account_id')) {
    return bridgeRefusal(400, 'account_id_not_allowed', '客户端不允许提交 account_id');
  }
  if (keys.some(isSensitiveKey)) {
    return bridgeRefusal(
      400,
      'sensitive_field_not_allowed',
      '插件同步数据不能包含 token、Cookie 或浏览器会话字段',
    );
  }
  const capture = asPlainObject(body);
  if (hotProductPayloadItems(capture).length > MOST_ROWS)
    return bridgeRefusal(413, 'too_many_products', route.tooLarge);
  return route.serve(capture, session);
}

/** Null as soon as the body passes the limit. The rest is discarded, so that the sender still receives the refusal. */
function readBridgeBody(request: IncomingMessage): Promise<Buffer | null> {
  return new Promise((resolve, reject) => {
    const chunks: Buffer[] = [];
    let size = 0;
    request.on('data', (chunk: Buffer) => {
      size += chunk.length;
      if (size <= hotCollectorMaxBridgeBodyBytes) chunks.push(chunk);
      else resolve(null);
    });
    request.on('end', () => resolve(size > hotCollectorMaxBridgeBodyBytes ? null : Buffer.concat(chunks)));
    request.on('error', reject);
  });
}

/** Iterative, so that deep nesting can't overflow the stack. */
function keysAtAnyDepth(body: unknown): string[] {
  const keys = new Set<string>();
  const open = [body];
  while (open.length > 0) {
    const value = open.pop();
    if (typeof value !== 'object' || value === null) continue;
    if (!Array.isArray(value)) for (const key of Object.keys(value)) keys.add(key);
    for (const member of Object.values(value)) open.push(member);
  }
  return [...keys];
}
