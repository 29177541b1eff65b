import type { Desktop } from '../../desktop/Desktop';
import { codedError, errorCode } from '../files/errorCode';

const readingMethods = ['GET', 'HEAD', 'OPTIONS'];

/** Of the failure below. The request has not left this computer. */
export const recordsNotSaved = 'records-not-saved';

/**
 * Whatever does more than read may cost points. It leaves this computer only when the page's record of it would
 * outlive a power cut; a disk that can't keep it stops the request, with a message for the user.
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
