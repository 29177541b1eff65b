import { rename } from 'node:fs/promises';
import { setTimeout as wait } from 'node:timers/promises';
import { errorCode } from './errorCode';

const busyCodes = new Set(['EPERM', 'EACCES', 'EBUSY']);
/** About five seconds in all. Elsewhere than on Windows these errors are permanent. */
const defaultDelays = process.platform === 'win32' ? [10, 25, 50, 100, 200, 400, 800, 1000, 1000, 1500] : [];

/** Windows refuses a rename while a reader or a virus scanner has either file open. */
export async function renameWithRetry(from: string, to: string, delays = defaultDelays): Promise<void> {
  for (const delay of delays) {
    try {
      return await rename(from, to);
    } catch (error) {
      if (!busyCodes.has(errorCode(error))) throw error;
      await wait(delay);
    }
  }
  await rename(from, to);
}
