import { asPlainObject, type PlainRecord } from '../../contracts/values/records';
import type { Cloud } from '../cloud/openCloud';

/** What a transfer needs besides the page's request, which never holds an address or a token. */
export interface PoseTransferContext extends Pick<Cloud, 'fetch' | 'storageDomain' | 'developmentHost'> {
  baseUrl: string;
  accessToken: string;
  actorId: number;
  /** Throws once the window's login has changed. */
  assertCurrent(): void;
  signal: AbortSignal;
}

/** Prefixes the error codes of a transfer. */
type CodePrefix = 'POSE_MANNEQUIN' | 'POSE_ASSET';

type Reply = Awaited<ReturnType<Cloud['fetch']>>;

const JSON_LIMIT = 16 * 1024;

/** Enforces the limit while reading, so that an endless reply is never held in memory. */
export async function readBoundedBody(reply: Reply, limit: number, prefix: CodePrefix): Promise<Buffer> {
  if (!reply.ok || !reply.body) return discardReply(reply, `${prefix}_DOWNLOAD_FAILED`);
  const declared = reply.headers.get('content-length') ?? '0';
  if (!/^\d+$/.test(declared) || Number(declared) > limit) return discardReply(reply, `${prefix}_TOO_LARGE`);
  const pieces: Uint8Array[] = [];
  let size = 0;
  for await (const piece of reply.body) {
    size += piece.length;
    if (size > limit) throw new Error(`${prefix}_TOO_LARGE`);
    pieces.push(piece);
  }
  if (size === 0) throw new Error(`${prefix}_EMPTY`);
  return Buffer.concat(pieces);
}

/** Frees the connection of a reply that won't be read, and rejects with the code. */
export async function discardReply(reply: Reply, code: string): Promise<never> {
  await reply.body?.cancel().catch(() => {});
  throw new Error(code);
}

/** Empty when the body is no JSON record, which every caller's checks then refuse. */
export async function readSmallJson(reply: Reply, prefix: CodePrefix): Promise<PlainRecord> {
  const body = await readBoundedBody(reply, JSON_LIMIT, prefix);
  try {
    return asPlainObject(JSON.parse(body.toString('utf8')));
  } catch {
    return {};
  }
}

export function withoutEnvelope(reply: PlainRecord): PlainRecord {
  return 'code' in reply ? asPlainObject(reply.data) : reply;
}

/** Asks the service, with the login, for the signed address of a private picture. `sentAt` is NaN if unknown. */
export async function fetchAccess(path: string, context: PoseTransferContext, prefix: CodePrefix) {
  const reply = await get(context.baseUrl + path, context, {
    authorization: `Bearer ${context.accessToken}`,
  });
  const access = await readSmallJson(reply, prefix);
  context.assertCurrent();
  return { access: withoutEnvelope(access), sentAt: Date.parse(reply.headers.get('date') ?? '') };
}

/** Follows no redirect, and sends no login unless the caller adds it. */
export function get(address: string, context: PoseTransferContext, headers: Record<string, string> = {}) {
  context.assertCurrent();
  return context.fetch(address, { headers, redirect: 'error', cache: 'no-store', signal: context.signal });
}
