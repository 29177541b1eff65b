import { lstat, realpath } from 'node:fs/promises';
import { isAbsolute, join, relative, resolve, sep } from 'node:path';
import { errorCode } from '../files/errorCode';

export function isInside(root: string, target: string): boolean {
  const path = relative(root, target);
  return path !== '..' && !path.startsWith(`..${sep}`) && !isAbsolute(path);
}

export const hasControlCharacter = (text: string): boolean => [...text].some((character) => character < ' ');

/** Slash-separated, and neither absolute nor leading upwards on any system. */
export const isPlainRelativePath = (path: string): boolean =>
  !/^\/|[\\:]/.test(path) && !hasControlCharacter(path) && !path.split('/').includes('..');

/** The absolute path of `path` below a granted folder. The target need not exist, but no link may lead to it. */
export async function grantedPath(root: string, path: string): Promise<string> {
  if (typeof path !== 'string' || path.length > 1024 || path.includes('\x7f') || !isPlainRelativePath(path)) {
    throw new Error('INVALID_DIRECTORY_PATH');
  }
  if ((await realpath(root)) !== root) throw new Error('DIRECTORY_CHANGED');
  const target = resolve(root, path);
  if (!isInside(root, target)) throw new Error('DIRECTORY_ESCAPE');
  let prefix = root;
  for (const component of relative(root, target).split(sep)) {
    prefix = join(prefix, component);
    const entry = await lstat(prefix).catch((error) => {
      if (errorCode(error) !== 'ENOENT') throw error;
    });
    if (entry?.isSymbolicLink()) throw new Error('SYMLINK_NOT_ALLOWED');
  }
  return target;
}
