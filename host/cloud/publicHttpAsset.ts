import { writeFile } from 'node:fs/promises';
import { setTimeout as wait } from 'node:timers/promises';
import { type Dispatcher, request } from 'undici';
import { parseWebAddress } from '../../contracts/values/addresses';
import { PublicAssetError } from './PublicAssetError';
import { timeLimit } from './timeLimit';

export interface PublicAssetOptions {
  maxBytes: number;
  /** For everything together: name lookups, redirects, further attempts and the file itself. */
  timeoutMs: number;
  attempts?: number;
  maxRedirects?: number;
  httpsOnly?: boolean;
  /** Sent to the first address's origin only: a redirect elsewhere must not receive a login. */
  headers?: Record<string, string>;
  /** `total` is 0 when the server doesn't state it. A further attempt counts from 0 again. */
  onProgress?(bytes: number, total: number): void;
}

export interface PublicAsset {
  /** As the server declares it; may be empty. */
  contentType: string;
  bytes: Uint8Array;
}

export interface PublicHttpAssets {
  fetchPublicHttpAsset(url: string, options: PublicAssetOptions): Promise<PublicAsset>;
  /** Writes the file as it arrives. `bytes` are its first ones, enough to tell its type. */
  downloadPublicHttpAssetToFile(
    url: string,
    targetPath: string,
    options: PublicAssetOptions,
  ): Promise<PublicAsset>;
}

type Reply = Dispatcher.ResponseData;

/** Fetches files whose address somebody else chose. `publicOnly` is what keeps it off this computer's network. */
export function publicHttpAssets(publicOnly: Dispatcher): PublicHttpAssets {
  return {
    fetchPublicHttpAsset: (url, options) =>
      download(publicOnly, url, options, async (reply) => {
        const chunks: Uint8Array[] = [];
        for await (const chunk of readBody(reply, options)) chunks.push(chunk);
        return Buffer.concat(chunks);
      }),
    downloadPublicHttpAssetToFile: (url, targetPath, options) =>
      download(publicOnly, url, options, async (reply) => {
        let start = Buffer.alloc(0);
        async function* keepingStart() {
          for await (const chunk of readBody(reply, options)) {
            if (start.length < signatureBytes) start = Buffer.concat([start, chunk]);
            yield chunk;
          }
        }
        await writeFile(targetPath, keepingStart()).catch(asWriteFailure);
        return start;
      }),
  };
}

const signatureBytes = 16;
const redirectStatuses = new Set([301, 302, 303, 307, 308]);
const passingStatuses = new Set([408, 425, 429, 500, 502, 503, 504]);

async function download(
  publicOnly: Dispatcher,
  url: string,
  options: PublicAssetOptions,
  take: (reply: Reply) => Promise<Uint8Array>,
): Promise<PublicAsset> {
  const signal = timeLimit(options.timeoutMs);
  const { attempts = 3 } = options;
  for (let attempt = 1; ; attempt++) {
    try {
      const reply = await open(publicOnly, url, options, signal);
      const contentType = String(reply.headers['content-type'] ?? '');
      return { contentType, bytes: await take(reply) };
    } catch (error) {
      if (signal.aborted) throw new PublicAssetError('download_timeout', { cause: error });
      if (!(error instanceof PublicAssetError && error.isPassing) || attempt >= attempts) throw error;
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
    const isWhole = statusCode >= 200 && statusCode < 300;
    if (isWhole && !(Number(replied['content-length']) > maxBytes)) return reply;

    // What is left unread would keep its connection busy.
    reply.body.on('error', () => {}).destroy();
    if (isWhole) throw new PublicAssetError('asset_too_large');
    if (!isRedirect) {
      throw new PublicAssetError('service_refused', {
        cause: `HTTP ${statusCode}`,
        isPassing: passingStatuses.has(statusCode),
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

async function* readBody(reply: Reply, { maxBytes, onProgress }: PublicAssetOptions): AsyncGenerator<Buffer> {
  let size = 0;
  try {
    for await (const chunk of reply.body) {
      size += chunk.length;
      if (size > maxBytes) throw new PublicAssetError('asset_too_large');
      onProgress?.(size, Number(reply.headers['content-length']) || 0);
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
  throw new PublicAssetError('download_failed', { cause: error, isPassing: true });
}
