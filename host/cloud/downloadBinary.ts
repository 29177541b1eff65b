import type { DownloadBinaryResult } from '../../contracts/bridge/cloudChannels';
import type { HostContext } from '../bridge/HostContext';
import { appendApiDebug, loggedAddress, shouldDebugApi } from './diagnosticLog';
import { failureText } from './failureText';

interface Request {
  url: string;
  headers?: Record<string, string>;
}

/** Hands a page the bytes of a small file, such as a picture or a voice, from wherever it lies. */
export async function downloadBinary(host: HostContext, request: Request): Promise<DownloadBinaryResult> {
  const address = typeof request.url === 'string' ? request.url : '';
  try {
    const url = new URL(address);
    if (url.protocol !== 'http:' && url.protocol !== 'https:') return nothing('invalid-url');
    const reply = await host.cloud.fetch(url, { headers: request.headers });
    const { ok, status, statusText } = reply;
    const bytes = new Uint8Array(await reply.arrayBuffer());
    if (shouldDebugApi(url, status)) {
      const response = ok ? `binary:${bytes.length}` : 'binary_download_failed';
      const call = { time: new Date().toISOString(), method: 'GET', host: url.host, path: url.pathname };
      await appendApiDebug(host, { ...call, ok, status, statusText, response });
    }
    return { ok, status, statusText, contentType: reply.headers.get('content-type') || unknownType, bytes };
  } catch (error) {
    await appendApiDebug(host, {
      time: new Date().toISOString(),
      method: 'GET',
      path: loggedAddress(address),
      ok: false,
      status: 0,
      statusText: 'download-error',
      response: failureText(error) || 'download_error',
    });
    return nothing('download-error');
  }
}

const unknownType = 'application/octet-stream';

const nothing = (statusText: string): DownloadBinaryResult => ({
  ok: false,
  status: 0,
  statusText,
  contentType: unknownType,
  bytes: new Uint8Array(),
});
