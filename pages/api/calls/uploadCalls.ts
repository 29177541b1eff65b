import { transportError } from '../../../contracts/errors/transportError';
import { transferLimitMs } from '../../../contracts/values/transferLimitMs';
import { pageRoute } from '../transport/pageRoute';
import { postMultipartFile } from '../transport/postMultipartFile';
import { isConnectionFailure } from '../transport/requestJson';
import type { ServiceConnection } from '../transport/ServiceConnection';
import { TransferTimeout } from '../transport/TransferTimeout';

export interface UploadPreparation {
  filename: string;
  fileName: string;
  kind: string;
  contentType: string;
  content_type: string;
  size: number;
}

export interface UploadCompletion {
  objectKey: string;
  object_key: string;
  uploadId?: string;
  upload_id?: string;
}

/** For preparing and completing an upload. Both are free and repeated; a silent connection must not block a request. */
const SLOT_TIMEOUT_MS = 60_000;
const VIDEO_TOOLS_TIMEOUT_MS = 900_000;

/** The two upload channels: directly to object storage, or through the service. */
export const uploadCalls = (service: ServiceConnection) => ({
  fetchUploadConfig: () => service.get('/client/upload/config'),
  prepareUpload: (preparation: UploadPreparation) =>
    service.strict.post('/client/upload/prepare', preparation, { timeoutMs: SLOT_TIMEOUT_MS }),
  completeUpload: (completion: UploadCompletion) =>
    service.strict.post('/client/upload/complete', completion, { timeoutMs: SLOT_TIMEOUT_MS }),
  uploadViaServer: (url: string, file: File, kind: string) =>
    postMultipartFile(service.resolveApiUrl(url), file, kind, service.accessToken),
  uploadToOss,
  uploadVideoToolsFile,
});

/** Headers that belong to the connection, not to the signed request. */
const CONNECTION_HEADERS = ['host', 'content-length', 'connection', 'accept-encoding'];

function storageHeaders(
  headers: Record<string, unknown> | undefined,
  file: Blob,
  dropped = CONNECTION_HEADERS,
): Record<string, string> {
  const kept = Object.entries(headers ?? {})
    .map(([name, value]) => [name.trim(), value] as const)
    .filter(
      ([name, value]) =>
        name && !dropped.includes(name.toLowerCase()) && value !== undefined && value !== null,
    )
    .map(([name, value]) => [name, String(value)] as const);
  const hasType = kept.some(([name]) => name.toLowerCase() === 'content-type');
  return {
    ...Object.fromEntries(kept),
    ...(hasType ? {} : { 'Content-Type': file.type || 'application/octet-stream' }),
  };
}

/**
 * PUTs the file to a signed address. The PUT is idempotent, so the page retries it when the host got no response.
 * `timeoutMs` is for small files; large ones get more.
 */
async function uploadToOss(
  url: string,
  file: File,
  headers?: Record<string, unknown>,
  { timeoutMs }: { timeoutMs?: number } = {},
): Promise<void> {
  const request = { method: 'PUT', headers: storageHeaders(headers, file), body: file };
  const limit = transferLimitMs(file.size, timeoutMs);
  const answer = (await putByHost(url, request, limit)) ?? (await putByPage(url, request, limit));
  if (answer.ok) return;
  if (answer.statusText === 'request-timeout') throw new TransferTimeout();
  const reason = answer.statusText ? `：${answer.statusText}` : '';
  throw new Error(`素材直传失败（HTTP ${answer.status}${reason}）`);
}

interface PutRequest {
  method: string;
  headers: Record<string, string>;
  body: File;
}

type PutAnswer = Pick<Response, 'ok' | 'status' | 'statusText'>;

async function putByHost(url: string, request: PutRequest, timeoutMs: number): Promise<PutAnswer | null> {
  if (!globalThis.orvanta) return null;
  try {
    const answer = await orvanta.apiRequest({ ...request, url, binary: true, timeoutMs });
    return answer.status === 0 ? null : answer;
  } catch (error) {
    if (error instanceof Error && !isConnectionFailure(error.message)) throw error;
    return null;
  }
}

async function putByPage(url: string, request: PutRequest, timeoutMs: number): Promise<PutAnswer> {
  const signal = AbortSignal.timeout(timeoutMs);
  try {
    return await fetch(pageRoute(url), { ...request, signal });
  } catch {
    throw signal.aborted ? new TransferTimeout() : transportError('network_error');
  }
}

/** Uploads the source video of a tool. It is large, so the page streams it instead of passing it over the bridge. */
async function uploadVideoToolsFile(
  url: string,
  file: File,
  headers?: Record<string, unknown>,
  signal?: AbortSignal,
): Promise<void> {
  const limit = AbortSignal.timeout(transferLimitMs(file.size, VIDEO_TOOLS_TIMEOUT_MS));
  const answer = await fetch(pageRoute(url), {
    method: 'PUT',
    headers: storageHeaders(headers, file, [...CONNECTION_HEADERS, 'authorization', 'cookie']),
    body: file,
    // The host's proxy needs the page's cookie and never passes it on; other origins get none.
    credentials: 'same-origin',
    signal: signal ? AbortSignal.any([signal, limit]) : limit,
  });
  if (!answer.ok) throw new Error('video_upload_failed');
}
