import { ApiRequestError } from '../../../contracts/errors/ApiRequestError';
import { UserRefusal } from '../../../contracts/errors/customerMessage';
import { isLoginExpiredError } from '../../../contracts/errors/loginExpiry';
import { transportError } from '../../../contracts/errors/transportError';
import { announceQuotaChange } from '../quotaChange';
import { pageRoute } from './pageRoute';
import { unwrapEnvelope } from './requestJson';

const UPLOAD_TIMEOUT_MS = 180_000;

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
  const signal = AbortSignal.timeout(UPLOAD_TIMEOUT_MS);
  let status: number;
  let text: string;
  try {
    const answer = await fetch(pageRoute(url), { method: 'POST', headers, body: form, signal });
    status = answer.status;
    text = await answer.text();
  } catch {
    if (signal.aborted) throw new UserRefusal('素材上传超时，请检查网络后重试', { reason: 'timeout' });
    throw transportError('network_error');
  }
  const reply = parseReply(text);
  if (status < 200 || status > 299) {
    const failure = new ApiRequestError(status, reply);
    // As for JSON calls, the balance refresh detects the expired login and signs the user out.
    if (accessToken && isLoginExpiredError(failure)) announceQuotaChange();
    throw failure;
  }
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
