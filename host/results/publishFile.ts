import { link, open, readdir, rm, stat, writeFile } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { codedError, errorCode } from '../files/errorCode';
import { exists } from '../files/exists';
import { renameWithRetry } from '../files/renameWithRetry';
import { usableName } from '../files/usableName';
import { writeToDisk } from '../files/writeToDisk';

const mostNames = 10_000;

/** The ending of a file that is still being written. */
export const unfinished = '.part';

/**
 * Publishes a finished file atomically under the first free name in the parent of its temporary folder. Never replaces
 * an existing file, even when saves run concurrently. `claim` is called before the file appears, and can refuse a name.
 */
export async function publishFile(
  temporary: string,
  stem: string,
  extension: string,
  claim: (path: string) => Promise<boolean> = async () => true,
): Promise<string> {
  // Sync first, so that a power cut can't leave a name without its content.
  await writeToDisk(temporary);
  const folder = dirname(dirname(temporary));
  for (let number = 0; number < mostNames; number++) {
    const path = join(folder, usableName(`${stem}${number ? `_${number}` : ''}.${extension}`));
    if (await exists(path)) continue;
    if ((await claim(path)) && (await publishAs(path, temporary))) return path;
  }
  throw codedError('EEXIST', '无法分配保存文件名');
}

/**
 * False when the name is taken. Drives refuse hard links with many codes, and Windows does so in a folder that is synced
 * with the cloud by an error that Node.js only calls UNKNOWN.
 */
async function publishAs(path: string, temporary: string): Promise<boolean> {
  try {
    await link(temporary, path);
    return true;
  } catch (error) {
    return errorCode(error) === 'EEXIST' ? false : moveWithoutLink(path, temporary);
  }
}

/**
 * Reserves the name with an empty file, then renames the finished file over it. A marker in the temporary folder
 * records the reservation in case the process dies in between.
 */
async function moveWithoutLink(path: string, temporary: string): Promise<boolean> {
  if (await exists(path)) return false;
  const mark = join(dirname(temporary), basename(path));
  await writeFile(mark, '');
  try {
    await (await open(path, 'wx')).close();
  } catch (error) {
    // It goes with the temporary folder while a virus scanner holds it.
    await rm(mark).catch(() => {});
    if (errorCode(error) === 'EEXIST') return false;
    throw error;
  }
  try {
    await renameWithRetry(temporary, path);
  } catch (error) {
    await rm(path, { force: true });
    throw error;
  }
  return true;
}

/** Removes the empty placeholder files of a process that died while saving from this temporary folder. */
export async function releaseReservedNames(temporaryFolder: string): Promise<void> {
  for (const name of await readdir(temporaryFolder)) {
    if (name.endsWith(unfinished)) continue;
    const path = join(dirname(temporaryFolder), name);
    const isEmpty = (await stat(path).catch(() => null))?.size === 0;
    if (isEmpty) await rm(path);
  }
}
