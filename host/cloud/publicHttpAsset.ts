import type { lookup as systemLookup } from 'node:dns';
import { open as openFile, writeFile } from 'node:fs/promises';
import { isIP } from 'node:net';
import { pipeline, type Readable } from 'node:stream';
import { setTimeout as wait } from 'node:timers/promises';
import { createBrotliDecompress, createUnzip } from 'node:zlib';
import { type Dispatcher, request } from 'undici';
import { parseWebAddress } from '../../contracts/values/addresses';
import { retryWhileHeld } from '../../desktop/system/retryWhileHeld';
import { contentFault, type ExpectedContent } from '../files/contentFault';
import { contentOfBytes, type FileContent, withFileContent } from '../files/FileContent';
import { isWholeReply } from './isWholeReply';
import { PublicAssetError } from './PublicAssetError';
import { isPrivateOrLocalIp, lookUpPublic } from './publicAddresses';
import { renewableLimit } from './timeLimit';

export interface PublicAssetOptions {
  maxBytes: number;
  /** For everything together: name lookups, redirects, further attempts and the file itself. */
  timeoutMs: number;
  /** Restarts `timeoutMs` whenever a part of the file arrives: a large one may take long on a slow line. */
  isIdleTimeout?: boolean;
  attempts?: number;
  maxRedirects?: number;
  httpsOnly?: boolean;
  /** Sent to the first address's origin only: a redirect elsewhere must not receive a login. */
  headers?: Record<string, string>;
  /** `total` is 0 when the server doesn't state it. A further attempt counts from 0 again. */
  onProgress?(bytes: number, total: number): void;
  /** Media without it. Any other content fails the attempt, like a broken connection. */
  expected?: ExpectedContent;
}

export interface PublicAsset {
  /** As the server declares it; may be empty. */
  contentType: string;
  bytes: Uint8Array;
}

export interface PublicHttpAssets {
  fetchPublicHttpAsset(url: string, options: PublicAssetOptions): Promise<PublicAsset>;
  /** Streams to the file. `bytes` holds its first bytes, enough to detect its type. */
  downloadPublicHttpAssetToFile(
    url: string,
    targetPath: string,
    options: PublicAssetOptions,
  ): Promise<PublicAsset>;
}

/** The largest result that the host downloads, for whatever purpose. */
export const MAX_RESULT_BYTES = 512 * 1024 * 1024;

type Reply = Dispatcher.ResponseData;

/** Fetches files from untrusted addresses. The `publicOnly` dispatcher keeps it off the local network. */
export function publicHttpAssets(publicOnly: Dispatcher): PublicHttpAssets {
  return {
    fetchPublicHttpAsset: (url, given) =>
      download(publicOnly, url, given, async (reply, options) => {
        const chunks: Uint8Array[] = [];
        for await (const chunk of readBody(reply, options)) chunks.push(chunk);
        const bytes = Buffer.concat(chunks);
        await assertExpected(contentOfBytes(bytes), reply, options);
        return bytes;
      }),
    downloadPublicHttpAssetToFile: (url, targetPath, given) =>
      download(publicOnly, url, given, async (reply, options) => {
        let start = Buffer.alloc(0);
        async function* keepingStart() {
          for await (const chunk of readBody(reply, options)) {
            if (start.length < signatureBytes) start = Buffer.concat([start, chunk]);
            yield chunk;
          }
        }
        await writeHeld(targetPath, keepingStart()).catch(asWriteFailure);
        await withFileContent(targetPath, (content) => assertExpected(content, reply, options));
        return start;
      }),
  };
}

/**
 * Resolves to the parsed address when it is http(s) and its host is public. A later request would resolve the name
 * again, so downloads don't rely on this: they check each connection.
 * @public
 */
export async function assertPublicHttpUrl(address: string, lookup?: typeof systemLookup): Promise<URL> {
  const url = webAddress(address, false);
  const host = url.hostname.replace(/^\[|\]$/g, '');
  if (isIP(host)) {
    if (isPrivateOrLocalIp(host)) throw new PublicAssetError('address_not_public');
    return url;
  }
  await new Promise<void>((resolve, reject) =>
    lookUpPublic(lookup)(host, {}, (error) => (error ? reject(error) : resolve())),
  ).catch(asFailure);
  return url;
}

/** The file may be there already, empty or from a failed attempt, and a virus scanner may be reading it. */
async function writeHeld(path: string, content: AsyncIterable<Uint8Array>): Promise<void> {
  const file = await retryWhileHeld(() => openFile(path, 'w'));
  await writeFile(file, content).finally(() => file.close());
}

const signatureBytes = 16;
const redirectStatuses = new Set([301, 302, 303, 307, 308]);
/** They say nothing about what was asked for, such as "too many requests". */
export const transientStatuses = new Set([202, 206, 408, 425, 429, 500, 502, 503, 504]);

async function download(
  publicOnly: Dispatcher,
  url: string,
  given: PublicAssetOptions,
  take: (reply: Reply, options: PublicAssetOptions) => Promise<Uint8Array>,
): Promise<PublicAsset> {
  const { attempts = 3, isIdleTimeout } = given;
  const { signal, renew } = renewableLimit(given.timeoutMs);
  const options: PublicAssetOptions = {
    ...given,
    onProgress(bytes, total) {
      if (isIdleTimeout) renew();
      given.onProgress?.(bytes, total);
    },
  };
  for (let attempt = 1; ; attempt++) {
    try {
      const reply = await open(publicOnly, url, options, signal);
      return { contentType: contentTypeOf(reply), bytes: await take(reply, options) };
    } catch (error) {
      if (signal.aborted) throw new PublicAssetError('download_timeout', { cause: error });
      if (!(error instanceof PublicAssetError && error.isTransient) || attempt >= attempts) throw error;
      await wait(500 * attempt);
    }
  }
}

/** Follows redirects one by one, so that each is held to the same rules as the first address. */
async function open(
  publicOnly: Dispatcher,
  address: string,
  { httpsOnly = false, maxRedirects = 5, maxBytes, headers: given }: PublicAssetOptions,
  signal: AbortSignal,
): Promise<Reply> {
  let url = webAddress(address, httpsOnly);
  const { origin } = url;
  for (let redirects = 0; ; redirects++) {
    const headers = { accept: '*/*', 'user-agent': 'Orvanta', ...(url.origin === origin ? given : {}) };
    const reply = await request(url, { dispatcher: publicOnly, headers, signal }).catch(asFailure);
    const { statusCode, headers: replied } = reply;
    const isRedirect = redirectStatuses.has(statusCode) && typeof replied.location === 'string';
    const isWhole = isWholeReply(statusCode, String(replied['content-range'] ?? ''));
    if (isWhole && !(Number(replied['content-length']) > maxBytes)) return reply;

    // An unread body would keep its connection busy.
    reply.body.on('error', () => {}).destroy();
    if (isWhole) throw new PublicAssetError('asset_too_large');
    if (!isRedirect) {
      throw new PublicAssetError('service_refused', {
        cause: `HTTP ${statusCode}`,
        isTransient: transientStatuses.has(statusCode),
        status: statusCode,
      });
    }
    if (redirects === maxRedirects) throw new PublicAssetError('too_many_redirects');
    url = webAddress(String(replied.location), httpsOnly, url);
  }
}

function webAddress(text: string, httpsOnly: boolean, base?: URL): URL {
  const url = parseWebAddress(URL.canParse(text, base?.href) ? new URL(text, base).href : '');
  if (!url) throw new PublicAssetError('invalid_url');
  if (httpsOnly && url.protocol !== 'https:') throw new PublicAssetError('https_required');
  return url;
}

const contentTypeOf = ({ headers }: Reply): string => String(headers['content-type'] ?? '');

async function assertExpected(
  content: FileContent,
  reply: Reply,
  { expected }: PublicAssetOptions,
): Promise<void> {
  const fault = await contentFault(content, contentTypeOf(reply), expected);
  if (fault) throw new PublicAssetError(fault, { isTransient: true });
}

/**
 * Some servers compress without being asked. Unknown encodings, such as "utf-8", are misconfigurations and are ignored.
 */
function decodedBody({ headers, body }: Reply): AsyncIterable<Buffer> {
  const encodings =
    String(headers['content-encoding'] ?? '')
      .toLowerCase()
      .match(/[\w-]+/g) ?? [];
  let decoded: Readable = body;
  for (const encoding of encodings.reverse()) {
    if (!/^(?:(?:x-)?gzip|deflate|br)$/.test(encoding)) continue;
    // Errors propagate to the reader of the last stream.
    decoded = pipeline(decoded, encoding === 'br' ? createBrotliDecompress() : createUnzip(), () => {});
  }
  return decoded;
}

export async function* withinLimit(
  chunks: AsyncIterable<Uint8Array> | Iterable<Uint8Array>,
  maxBytes: number,
): AsyncGenerator<Uint8Array> {
  let size = 0;
  for await (const chunk of chunks) {
    size += chunk.length;
    if (size > maxBytes) throw new PublicAssetError('asset_too_large');
    yield chunk;
  }
}

/** The limit counts decoded bytes. */
async function* readBody(
  reply: Reply,
  { maxBytes, onProgress }: PublicAssetOptions,
): AsyncGenerator<Uint8Array> {
  const body = decodedBody(reply);
  const total = (body === reply.body && Number(reply.headers['content-length'])) || 0;
  let size = 0;
  try {
    for await (const chunk of withinLimit(body, maxBytes)) {
      size += chunk.length;
      onProgress?.(size, total);
      yield chunk;
    }
  } catch (error) {
    asFailure(error);
  }
}

function asWriteFailure(error: NodeJS.ErrnoException): never {
  if (error instanceof PublicAssetError) throw error;
  throw new PublicAssetError(error.code ?? 'write_failed', { cause: error });
}

function asFailure(error: unknown): never {
  if (error instanceof PublicAssetError) throw error;
  throw new PublicAssetError('download_failed', { cause: error, isTransient: true });
}
