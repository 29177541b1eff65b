import { isRefusedReply } from '../../../contracts/errors/isRefusedReply';
import { collectorPayload } from '../../../contracts/hot-collector/collectorPayload';
import { readReplyText } from '../../cloud/readReply';
import { timeLimit } from '../../cloud/timeLimit';
import { assertHotCollectorSessionCurrent, type HotCollectorSession } from '../collectorSession';
import { localString } from '../localFields';

const CALL_LIMIT_MS = 60_000;

/** The service refused, or something else answered in its place. The message is the service's own and may be empty. */
export class CloudRefusal extends Error {
  readonly status: number;

  constructor(status: number, payload: unknown) {
    super(bridgeString(payload, ['message', 'detail', 'reason']));
    this.status = status;
  }

  /** The service's message, else the status of the named interface. */
  describe(interfaceName: string): string {
    return this.message || `${interfaceName}返回 HTTP ${this.status}`;
  }
}

/** The text of the first key that a reply holds, even an empty one. */
export function bridgeString(payload: unknown, keys: readonly string[]): string {
  const fields = collectorPayload(payload);
  return localString(
    keys.map((key) => fields[key]).find((value) => value !== undefined && value !== null),
    Infinity,
  );
}

/** A GET, or a POST of `body`, with the session's login. Checks the session before and after the call. */
export async function requestCloudJson(
  session: HotCollectorSession,
  path: string,
  body?: object,
): Promise<unknown> {
  assertHotCollectorSessionCurrent(session);
  const { cloud } = session.host;
  const signal = timeLimit(CALL_LIMIT_MS);
  try {
    const response = await cloud.fetch(cloud.cloudApiBaseUrl + path, {
      method: body ? 'POST' : 'GET',
      headers: {
        Authorization: `Bearer ${session.token}`,
        ...(body && { 'Content-Type': 'application/json' }),
      },
      body: body && JSON.stringify(body),
      signal,
    });
    const payload = parseReply(await readReplyText(response));
    assertHotCollectorSessionCurrent(session);
    if (!response.ok) throw new CloudRefusal(response.status, payload);
    if (isRefusedReply(payload)) throw new CloudRefusal(502, payload);
    return payload;
  } catch (error) {
    throw signal.aborted ? new Error('云端请求超时') : error;
  }
}

function parseReply(text: string): unknown {
  try {
    return text ? JSON.parse(text) : {};
  } catch {
    // A gateway's page says nothing to the user.
    return { success: false, message: text.trimStart().startsWith('<') ? '' : text };
  }
}
