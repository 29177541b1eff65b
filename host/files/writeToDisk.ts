import { open } from 'node:fs/promises';

/** Waits until a file's content, or a folder's list of names, would survive a power cut. */
export async function writeToDisk(path: string, flags = 'r+'): Promise<void> {
  const file = await open(path, flags);
  try {
    await file.sync();
  } finally {
    await file.close();
  }
}
