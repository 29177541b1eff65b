import { rm, writeFile } from 'node:fs/promises';
import { errorCode } from './errorCode';

/** Writes a file that nobody looks for yet; one that can't be written whole doesn't stay. */
export async function writeWhole(path: string, content: Uint8Array, flag = 'w'): Promise<void> {
  try {
    await writeFile(path, content, { flag });
  } catch (error) {
    // Taken already: that file is somebody else's.
    if (errorCode(error) !== 'EEXIST') await rm(path, { force: true }).catch(() => {});
    throw error;
  }
}
