/*
 * Uploads one local file for a claimed run and gets the service's receipt for it. `upload` sends
 * the file only if the store has no memo for the run, then goes through `recover`, which asks the
 * service to complete the upload and checks the answer against the memo. The memo is stored after
 * the service has prepared a target and before the first byte leaves, so it marks the point after
 * which the file is never sent again. `recover` also works alone, for a run that was interrupted.
 */
import { basename, extname } from 'node:path';
import { Readable } from 'node:stream';
import { asPlainObject, type PlainRecord } from '../../../contracts/values/records';
import { transferLimitMs } from '../../../contracts/values/transferLimitMs';
import type { Cloud } from '../../cloud/openCloud';
import { readAgentReply, sendAgentRequest } from '../agentService';
import type { ExternalAgentStore } from '../createExternalAgentStore';
import {
  type ExternalLocalRunClaim,
  ExternalUploadPendingError,
  type RunnerLogin,
} from '../ExternalLocalRun';
import { hasControlCharacter } from '../grantedPath';
import { safeId } from '../safeId';
import { familyOfKind, matchesSignature, uploadFormats } from './uploadFormats';
import {
  type ExternalUploadIntent,
  invalidUpload,
  validateExternalUploadTarget,
} from './validateExternalUploadTarget';
import { withGuardedSignal } from './withGuardedSignal';
import { type OpenedFile, withUnlinkedFile } from './withUnlinkedFile';

const MAX_BYTES = 5 * 1024 ** 3;
/** After the transfer. */
const CONFIRMATION_MS = 15 * 60_000;

export type ExternalUploader = ReturnType<typeof createExternalAgentUploader>;

/** Prepare, PUT, complete. Once a run has a memo, only `complete` is ever repeated. */
export function createExternalAgentUploader(cloud: Cloud, store: ExternalAgentStore, login: RunnerLogin) {
  const { account, assertCurrent } = login;

  // A reply that is not JSON becomes `ok: false` with its status kept, so callers can still tell a
  // refusal from an outage. Network failures and a changed login reject instead.
  async function api(runId: string, action: 'prepare' | 'complete', fields: object) {
    const path = `/local-runs/${safeId(runId)}/upload/${action}`;
    const reply = await sendAgentRequest(cloud, login, path, { device_id: login.deviceId, ...fields });
    const text = await readAgentReply(reply, 65_536, 'UPLOAD');
    assertCurrent();
    try {
      return { ok: reply.ok, status: reply.status, body: asPlainObject(JSON.parse(text)) };
    } catch {
      return { ok: false, status: reply.status, body: {} as PlainRecord };
    }
  }

  // The size is fixed when the file is opened: it sets the time limit, the declared length and the
  // number of bytes read.
  function putExternalUpload({ uploadUrl, headers }: ExternalUploadIntent, { handle, size }: OpenedFile) {
    return withGuardedSignal(assertCurrent, transferLimitMs(size), async (signal) => {
      const { origin, pathname, search } = new URL(uploadUrl);
      const reply = await cloud.connections.publicOnly.request({
        origin,
        path: pathname + search,
        method: 'PUT',
        headers: { ...headers, 'content-length': String(size) },
        body: Readable.from(readChunks(handle, size), { objectMode: false }),
        signal,
      });
      // The body is drained before the status is judged, so that the connection is released on a
      // refusal too.
      await reply.body.dump();
      if (reply.statusCode < 200 || reply.statusCode > 299) throw new Error('UPLOAD_PUT_REJECTED');
    });
  }

  // Errors thrown before the memo is written mean that nothing was sent. After it, every failure
  // of the transfer is reported as pending, because the outcome is unknown.
  async function send(path: string, kind: string, { id, lease_token }: ExternalLocalRunClaim): Promise<void> {
    const fileName = basename(path);
    const contentType = uploadFormats[extname(path).toLowerCase()];
    // The extension must suit the kind: an `.mp4` offered as `audio` gives `video/mp4`, which does
    // not start with `audio/`, and is refused.
    if (
      !contentType?.startsWith(familyOfKind(kind)) ||
      fileName.length > 200 ||
      hasControlCharacter(fileName)
    )
      throw invalidUpload();
    await withUnlinkedFile(path, invalidUpload(), async (file) => {
      const { size } = file;
      // Reading at an explicit position leaves the transfer free to start at byte 0. A file
      // shorter than 4096 bytes is judged by the bytes it has.
      const { buffer, bytesRead } = await file.handle.read(Buffer.alloc(4096), 0, 4096, 0);
      if (size > MAX_BYTES || !matchesSignature(buffer.subarray(0, bytesRead), contentType))
        throw invalidUpload();
      const prepared = await api(id, 'prepare', { lease_token, fileName, contentType, size, kind });
      if (!prepared.ok) throw new Error('UPLOAD_SERVICE_UNAVAILABLE');
      const intent = validateExternalUploadTarget(prepared.body, contentType, cloud);
      const memo = {
        intent_id: intent.intent_id,
        file_name: fileName,
        content_type: contentType,
        size,
        confirmation_deadline_ms: Date.now() + transferLimitMs(size) + CONFIRMATION_MS,
      };
      // Must precede the PUT. If the process died during a transfer without a memo, the next
      // `upload` would send the file a second time.
      await store.writeUpload(account, id, memo);
      try {
        // Checked after a failed PUT too: the storage may hold the bytes although its reply was lost.
        await putExternalUpload(intent, file).finally(async () => {
          // The changed source is recorded in the memo, so a later `recover` returns null instead
          // of confirming bytes that may be a mixture of two versions.
          if (await file.isUnchanged()) return;
          await store.writeUpload(account, id, { ...memo, source_changed: true });
          throw new Error('UPLOAD_SOURCE_CHANGED');
        });
      } catch (cause) {
        // `runExternalLocal` rethrows this error and leaves its journal at `executing`, so the run
        // is settled later rather than reported now.
        throw new ExternalUploadPendingError('素材上传结果正在核对', { cause });
      }
    });
  }

  // Null means that waiting will not bring a confirmation; `ExternalUploadPendingError` means that
  // it is worth asking again.
  async function recover(runId: string, lease_token: string): Promise<PlainRecord | null> {
    assertCurrent();
    const memo = await store.readUpload(account, runId);
    if (!memo || memo.source_changed) return null;
    // No time is ever past a deadline of NaN, so such a memo would stay pending without end.
    if (!Number.isFinite(memo.confirmation_deadline_ms)) throw invalidUpload();
    if (Date.now() >= memo.confirmation_deadline_ms) return null;
    const { intent_id, file_name, content_type, size } = memo;
    const reply = await api(runId, 'complete', { lease_token, intent_id }).catch(() => null);
    if (!reply?.ok) {
      // A 404 is final, while 408, 429, a 5xx or no reply at all may pass.
      const isRefused =
        reply && reply.status >= 400 && reply.status < 500 && ![408, 429].includes(reply.status);
      // This one code keeps a 4xx pending, since the service may find the object ready at a later
      // request.
      if (isRefused && asPlainObject(reply.body.detail).code !== 'upload_not_ready') return null;
      throw new ExternalUploadPendingError('素材上传结果正在核对');
    }
    const { asset_id, ...asset } = asPlainObject(reply.body.asset);
    // The receipt must repeat the intent, name, type and size from the memo; otherwise it could
    // confirm a different file.
    const isReceipt =
      reply.body.intent_id === intent_id &&
      reply.body.status === 'completed' &&
      typeof asset_id === 'string' &&
      asset_id !== '' &&
      asset_id.length <= 128 &&
      asset.file_name === file_name &&
      asset.content_type === content_type &&
      asset.size === size;
    if (!isReceipt) throw new ExternalUploadPendingError('素材上传回执待核对');
    return { asset_id, file_name, content_type, size };
  }

  async function upload(path: string, kind: string, claim: ExternalLocalRunClaim): Promise<PlainRecord> {
    assertCurrent();
    // With a memo present, even one from an earlier process, the file is not sent again and only
    // the confirmation is requested.
    if (!(await store.readUpload(account, claim.id))) await send(path, kind, claim);
    const asset = await recover(claim.id, claim.lease_token);
    if (!asset) throw new Error('UPLOAD_UNCONFIRMED');
    return asset;
  }

  return { upload, recover };
}

/** Unlike a file stream, this never closes the handle, which is inspected after the transfer. */
async function* readChunks(handle: OpenedFile['handle'], size: number): AsyncGenerator<Buffer> {
  // A file of 600 KiB is read as 256, 256 and 88 KiB. Each chunk gets its own buffer, because the
  // stream may still hold the previous one.
  for (let position = 0; position < size; ) {
    const length = Math.min(256 * 1024, size - position);
    const { buffer, bytesRead } = await handle.read(Buffer.alloc(length), 0, length, position);
    // The file has become shorter than its size at opening; without this check the loop would
    // never advance.
    if (bytesRead === 0) throw new Error('UPLOAD_SOURCE_CHANGED');
    position += bytesRead;
    yield buffer.subarray(0, bytesRead);
  }
}
