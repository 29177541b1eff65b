import type { Desktop } from '../../desktop/Desktop';
import { codedError, errorCode } from '../files/errorCode';

const readingMethods = ['GET', 'HEAD', 'OPTIONS'];

/** The error code for a request that wasn't sent because the page's records couldn't be saved. */
export const recordsNotSaved = 'records-not-saved';

/**
 * Any method but a read may cost points, so it is sent only after the page's records are durable. Throws a message for
 * the user when the disk can't store them.
 */
export async function recordsSaved({ storage }: Pick<Desktop, 'storage'>, method: string): Promise<void> {
  if (readingMethods.includes(method.toUpperCase())) return;
  try {
    await storage.saved();
  } catch (error) {
    const isFull = errorCode(error) === 'ENOSPC';
    throw codedError(
      recordsNotSaved,
      isFull ? '磁盘空间不足，请清理空间后重试' : '磁盘无法写入，请检查后重新打开客户端',
    );
  }
}
