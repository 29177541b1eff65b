import { ApiRequestError } from '../../../contracts/errors/ApiRequestError';
import { isRefusedReply } from '../../../contracts/errors/isRefusedReply';
import { isLoginExpiredError } from '../../../contracts/errors/loginExpiry';
import { transportError } from '../../../contracts/errors/transportError';
import { transferLimitMs } from '../../../contracts/values/transferLimitMs';
import { announceQuotaChange } from '../quotaChange';
import { pageRoute } from './pageRoute';
import { unwrapEnvelope } from './requestJson';
import { TransferTimeout } from './TransferTimeout';

/** Uploads a file through the service. The page does it itself, so that it never holds the file in memory. */
export async function postMultipartFile(
  url: string,
  file: Blob,
  kind: string,
  accessToken: string,
): Promise<unknown> {
  const form = new FormData();
  form.append('file', file, file instanceof File && file.name ? file.name : 'upload.bin');
  form.append('kind', kind);
  const headers = accessToken ? { Authorization: `Bearer ${accessToken}` } : undefined;
  const signal = AbortSignal.timeout(transferLimitMs(file.size));
  let status: number;
  let text: string;
  try {
    const answer = await fetch(pageRoute(url), { method: 'POST', headers, body: form, signal });
    status = answer.status;
    text = await answer.text();
  } catch {
    throw signal.aborted ? new TransferTimeout() : transportError('network_error');
  }
  const reply = parseReply(text);
  if (status < 200 || status > 299) {
    const failure = new ApiRequestError(status, reply);
    // As for JSON calls, the balance refresh detects the expired login and signs the user out.
    if (accessToken && isLoginExpiredError(failure)) announceQuotaChange();
    throw failure;
  }
  if (isRefusedReply(reply)) throw new ApiRequestError(status, reply);
  return unwrapEnvelope(reply);
}

function parseReply(text: string): unknown {
  if (text === '') return {};
  try {
    return JSON.parse(text);
  } catch {
    return { message: text };
  }
}
