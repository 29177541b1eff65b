import { existsSync } from 'node:fs';
import { link, open, readdir, rm, stat, writeFile } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { codedError, errorCode } from '../files/errorCode';
import { renameWithRetry } from '../files/renameWithRetry';
import { usableName } from '../files/usableName';
import { writeToDisk } from '../files/writeToDisk';

const mostNames = 10_000;

/** The ending of a file that is still being written. */
export const unfinished = '.part';

/** How file systems say that they have no hard links, or none here. FAT and exFAT on Windows say EISDIR. */
const linkRefusals = new Set(['EPERM', 'EOPNOTSUPP', 'ENOTSUP', 'EXDEV', 'ENOSYS', 'EISDIR']);

/**
 * Lets a finished file appear whole, in the folder above its temporary one, under the first name that is free.
 * No step can replace a file that is there, whoever else saves at the same moment.
 */
export async function publishFile(
  temporary: string,
  stem: string,
  extension: string,
  beforeAppearing?: (path: string) => Promise<void>,
): Promise<string> {
  // A name must not outlive a power cut that its content doesn't.
  await writeToDisk(temporary);
  const folder = dirname(dirname(temporary));
  for (let number = 0; number < mostNames; number++) {
    const path = join(folder, usableName(`${stem}${number ? `_${number}` : ''}.${extension}`));
    if (existsSync(path)) continue;
    await beforeAppearing?.(path);
    if (await appearAs(path, temporary)) return path;
  }
  throw codedError('EEXIST', '无法分配保存文件名');
}

/** False when the name is taken. */
async function appearAs(path: string, temporary: string): Promise<boolean> {
  try {
    await link(temporary, path);
    return true;
  } catch (error) {
    const code = errorCode(error);
    if (code === 'EEXIST') return false;
    if (!linkRefusals.has(code)) throw error;
    return moveWithoutLink(path, temporary);
  }
}

/**
 * Takes the name with an empty file and then puts the finished one in its place: at no time is a part of it to be
 * seen. A mark in the temporary folder tells of the empty file, should the process end in between.
 */
async function moveWithoutLink(path: string, temporary: string): Promise<boolean> {
  if (existsSync(path)) return false;
  const mark = join(dirname(temporary), basename(path));
  await writeFile(mark, '');
  try {
    await (await open(path, 'wx')).close();
  } catch (error) {
    await rm(mark);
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

/** Removes the empty files that a process left which ended while it saved into this temporary folder. */
export async function releaseReservedNames(temporaryFolder: string): Promise<void> {
  for (const name of await readdir(temporaryFolder)) {
    if (name.endsWith(unfinished)) continue;
    const path = join(dirname(temporaryFolder), name);
    const isEmpty = (await stat(path).catch(() => null))?.size === 0;
    if (isEmpty) await rm(path);
  }
}
