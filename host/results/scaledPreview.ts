import { createHash } from 'node:crypto';
import { existsSync } from 'node:fs';
import { stat } from 'node:fs/promises';
import { join } from 'node:path';
import type { HostContext } from '../bridge/HostContext';
import { defaultCacheRoot } from '../files/installFolders';
import { limitFolderSoon } from '../files/limitFolder';
import { openPicture } from '../files/openPicture';
import { queuePerKey, replaceFile } from '../files/replaceFile';

/** Scaling shares its thread pool with file operations. */
const atATime = 2;

/** Some hundred megabytes. */
const mostCopies = 10_000;

/**
 * A small copy of a picture, made when it is first asked for; the picture itself when there can be none. Null for a
 * picture with so many pixels that it would freeze the page.
 */
export async function scaledPreview(
  host: Pick<HostContext, 'packaged' | 'userData'>,
  path: string,
  width: number,
): Promise<string | null> {
  try {
    const { size, mtimeMs } = await stat(path);
    const digest = createHash('sha256').update([path, size, mtimeMs, width].join('\n')).digest();
    const folder = join(defaultCacheRoot(host), 'scaled');
    const copy = join(folder, `${digest.toString('hex', 0, 16)}.webp`);
    const isMade = () => existsSync(copy);
    // Requests for the same copy share a queue, so the second finds it already made.
    const line = `scaled previews ${digest.readUInt8() % atATime}`;
    if (!isMade()) {
      await queuePerKey(line, async () => isMade() || replaceFile(copy, await scale(path, width)));
      limitFolderSoon(folder, mostCopies);
    }
    return copy;
  } catch (error) {
    return String(error).includes('pixel limit') ? null : path;
  }
}

const scale = (path: string, width: number): Promise<Uint8Array> =>
  openPicture(path)
    .autoOrient()
    .resize({ width, withoutEnlargement: true })
    .webp({ quality: 80, effort: 2 })
    .toBuffer();
