/*
 * Wraps authorize so that the answer for a folder serves the files in it. The returned function
 * splits a path into folder and name, refuses a name that the folder lists as a symbolic link, and
 * otherwise adds it to the folder's relative path.
 */
import { readdir } from 'node:fs/promises';
import { normalize, parse, posix } from 'node:path';
import type { RunScope } from './RunScope';

/** Authorizes the thousands of files of a library: each folder is checked and read only once. */
export function authorizeByFolder(authorize: RunScope['authorize']): RunScope['authorize'] {
  const folders = new Map<string, ReturnType<typeof open>>();
  async function open(folder: string) {
    const place = await authorize(folder);
    const entries = await readdir(folder, { withFileTypes: true }).catch(() => []);
    const links = new Set(entries.filter((entry) => entry.isSymbolicLink()).map(({ name }) => name));
    return { place, links };
  }
  return async (path) => {
    const { dir, base } = parse(normalize(path));
    // The map holds promises, stored before they settle, so overlapping calls share one lookup,
    // and a refused folder rejects for each of its files.
    const folder = folders.get(dir) ?? open(dir);
    folders.set(dir, folder);
    const { place, links } = await folder;
    if (links.has(base)) throw new Error('SYMLINK_NOT_ALLOWED');
    return { ...place, relative_path: posix.join(place.relative_path, base) };
  };
}
