/*
 * Fetches a file for a page over the `publicOnly` connections and returns its bytes with the
 * status. A reply that should be the whole file is checked for completeness and content before it
 * is passed on. Failures don't reject: they are logged and come back as an empty result whose
 * `statusText` names the reason.
 */
import type { DownloadBinaryRequest, DownloadBinaryResult } from '../../contracts/bridge/cloudChannels';
import type { HostContext } from '../bridge/HostContext';
import { contentFault } from '../files/contentFault';
import { contentOfBytes } from '../files/FileContent';
import { appendApiDebug, loggedAddress, shouldDebugApi } from './diagnosticLog';
import { failureText } from './failureText';
import { isWholeReply } from './isWholeReply';
import { PublicAssetError } from './PublicAssetError';
import { MAX_RESULT_BYTES } from './publicHttpAsset';
import { readReplyBytes } from './readReply';

/** The connections wait without a limit, and a picture whose download stands still would never be saved. */
const STANDSTILL_MS = 180_000;

/** Hands a page the bytes of a small file, such as a picture or a voice, from a public address or the service. */
export async function downloadBinary(
  host: HostContext,
  request: DownloadBinaryRequest,
): Promise<DownloadBinaryResult> {
  // Anything but a string becomes "", which `new URL` rejects, so it ends as `download-error` and
  // is logged as `<invalid>`.
  const address = typeof request.url === 'string' ? request.url : '';
  try {
    const url = new URL(address);
    if (url.protocol !== 'http:' && url.protocol !== 'https:') return nothing('invalid-url');
    const { fetch, connections } = host.cloud;
    // Changes the timeouts for this call only. They limit the wait for the headers and between
    // pieces of the body, not the whole duration, so a slow download that keeps moving is not cut
    // off.
    const dispatcher = connections.publicOnly.compose(
      (dispatch) => (options, handler) =>
        dispatch({ ...options, headersTimeout: STANDSTILL_MS, bodyTimeout: STANDSTILL_MS }, handler),
    );
    const reply = await fetch(url, { headers: request.headers, dispatcher });
    const { ok, status, statusText } = reply;
    const bytes = await readReplyBytes(reply, MAX_RESULT_BYTES);
    // A caller that asked for a range expects a part, which would fail both checks. `Headers`
    // finds the name in any letter case.
    const wantsWhole = ok && !new Headers(request.headers).has('range');
    const contentType = reply.headers.get('content-type') ?? '';
    if (wantsWhole) {
      const isWhole = isWholeReply(status, reply.headers.get('content-range') ?? '');
      const fault = isWhole
        ? await contentFault(contentOfBytes(bytes), contentType, request.expected)
        : 'content_incomplete';
      // Caught below, where the fault's code becomes the `statusText` and the bytes are withheld.
      if (fault) throw new PublicAssetError(fault);
    }
    if (shouldDebugApi(url, status)) {
      // Only the size is logged, for example `binary:2048` for 2048 bytes, never the content.
      const response = ok ? `binary:${bytes.length}` : 'binary_download_failed';
      const call = { time: new Date().toISOString(), method: 'GET', host: url.host, path: url.pathname };
      await appendApiDebug(host, { ...call, ok, status, statusText, response });
    }
    // An error status from the server is not a failure here: it is returned with its own status
    // and bytes.
    return { ok, status, statusText, contentType: contentType || unknownType, bytes };
  } catch (error) {
    // Written for every failure that gets here, without asking `shouldDebugApi`. Status 0 marks
    // that no usable reply came.
    await appendApiDebug(host, {
      time: new Date().toISOString(),
      method: 'GET',
      path: loggedAddress(address),
      ok: false,
      status: 0,
      statusText: 'download-error',
      response: failureText(error) || 'download_error',
    });
    // Only a `PublicAssetError` has a code meant for the page. The text of other errors goes to
    // the log alone.
    return nothing(error instanceof PublicAssetError ? error.code : 'download-error');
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
