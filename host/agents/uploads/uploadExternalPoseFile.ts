/*
 * Reads a small picture fully into memory, checks it, and hands it to the pose library's upload.
 * All local checks come first, and the receipt is compared with the bytes that were sent.
 */
import { basename, extname } from 'node:path';
import { asPlainObject } from '../../../contracts/values/records';
import { transferLimitMs } from '../../../contracts/values/transferLimitMs';
import { uploadPoseAsset } from '../../pose/poseAssets';
import { agentServiceOrigin } from '../agentService';
import { ExternalInputError } from '../ExternalLocalRun';
import type { RunScope } from '../operations/RunScope';
import { matchesSignature } from './uploadFormats';
import { withGuardedSignal } from './withGuardedSignal';
import { withUnlinkedFile } from './withUnlinkedFile';

const MAX_BYTES = 20 * 1024 ** 2;
const formats: Record<string, string> = {
  '.png': 'image/png',
  '.jpg': 'image/jpeg',
  '.jpeg': 'image/jpeg',
  '.avif': 'image/avif',
};

/** Adds a picture from a granted folder to the account's pose library. */
export async function uploadExternalPoseFile(path: string, kind: string, run: RunScope): Promise<object> {
  // One error serves every local refusal. Being an `ExternalInputError`, it makes
  // `runExternalLocal` report `failed` and not `unknown`.
  const refusal = new ExternalInputError('请选择有效的姿势图片');
  const filename = basename(path);
  const mime = formats[extname(path).toLowerCase()];
  if (!mime || filename.length > 128) throw refusal;
  const bytes = await withUnlinkedFile(path, refusal, async ({ handle, size, isUnchanged }) => {
    if (size > MAX_BYTES) throw refusal;
    const content = await handle.readFile();
    // Both checks are needed around the read: the length catches a short or grown read, and
    // `isUnchanged` a file that was modified or replaced meanwhile.
    if (content.length !== size || !(await isUnchanged())) throw refusal;
    return content;
  });
  if (!matchesSignature(bytes, mime)) throw refusal;
  // Comes after the slow read and before any byte is sent, so a rejection here still stops the
  // upload.
  await run.authorize(path);
  const { cloud } = run.host;
  const receipt = await withGuardedSignal(
    run.login.assertCurrent,
    transferLimitMs(bytes.length, 120_000),
    (signal) =>
      uploadPoseAsset(
        { kind, filename, mime, bytes },
        { ...cloud, ...run.login, baseUrl: agentServiceOrigin(cloud), signal },
      ),
  );
  const fields = asPlainObject(receipt);
  // A plain error, since the picture may already be stored: the run then ends as `unknown`.
  if (fields.size !== bytes.length || fields.mime !== mime) throw new Error('POSE_UPLOAD_RECEIPT_MISMATCH');
  return fields;
}
