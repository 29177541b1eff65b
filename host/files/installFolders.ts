import { mkdtempSync, rmdirSync } from 'node:fs';
import { isAbsolute, join, relative, sep } from 'node:path';
import { fileURLToPath } from 'node:url';

interface Installation {
  readonly packaged: boolean;
  readonly userData: string;
}

/** The installation folder, or the working folder in development; the user-data folder when that isn't writable. */
function installBaseDir({ packaged, userData }: Installation): string {
  // The built host lies one folder below the program's.
  const folder = packaged ? fileURLToPath(new URL('..', import.meta.url)) : process.cwd();
  return canWriteInto(folder) ? folder : userData;
}

export const defaultCacheRoot = (installation: Installation): string =>
  join(installBaseDir(installation), 'cache');

/** True for what lies below the parent, not for the parent itself. */
export function isPathInside(parent: string, child: string): boolean {
  const way = relative(parent, child);
  // A name may begin with two dots as well.
  return way !== '' && way.split(sep)[0] !== '..' && !isAbsolute(way);
}

const tried = new Map<string, boolean>();

/** Tests by writing: some systems report a folder as writable that isn't. */
function canWriteInto(folder: string): boolean {
  let answer = tried.get(folder);
  if (answer === undefined) {
    try {
      rmdirSync(mkdtempSync(join(folder, '.orvx-try-')));
      answer = true;
    } catch {
      answer = false;
    }
    tried.set(folder, answer);
  }
  return answer;
}
