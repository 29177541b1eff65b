import { open } from 'node:fs/promises';
import { retryWhileHeld } from '../../desktop/system/retryWhileHeld';
import { errorCode } from './errorCode';

/** How drives that can't sync refuse it, such as cloud storage mounted as a drive. EISDIR is the answer on Windows. */
const syncRefusals = new Set(['EINVAL', 'ENOSYS', 'ENOTSUP', 'EOPNOTSUPP', 'EISDIR']);

/**
 * Waits until a file's content, or a folder's list of names, would survive a power cut. Where the drive can't promise
 * that, it returns at once.
 */
export async function writeToDisk(path: string, flags = 'r+'): Promise<void> {
  const file = await retryWhileHeld(() => open(path, flags));
  try {
    await file.sync();
  } catch (error) {
    if (!syncRefusals.has(errorCode(error))) throw error;
  } finally {
    await file.close();
  }
}
