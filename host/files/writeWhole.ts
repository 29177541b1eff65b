import { rm, writeFile } from 'node:fs/promises';
import { errorCode } from './errorCode';

/** Writes a new file, and removes it when the write fails. */
export async function writeWhole(path: string, content: Uint8Array, flag = 'w'): Promise<void> {
  try {
    await writeFile(path, content, { flag });
  } catch (error) {
    // An existing file isn't ours to remove.
    if (errorCode(error) !== 'EEXIST') await rm(path, { force: true }).catch(() => {});
    throw error;
  }
}
