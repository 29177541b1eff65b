import { isAbsolute, resolve } from 'node:path';
import type { HostContext } from '../bridge/HostContext';
import { joinNames } from '../files/joinNames';
import { reachablePath } from '../files/usableName';
import { defaultOutputRoot } from './defaultOutputRoot';

/** An absolute folder for what a page names. Anything else lands under the default root, never outside it. */
export function resolveOutputFolder(host: Pick<HostContext, 'desktop'>, folder: unknown): string {
  const given = typeof folder === 'string' ? folder.trim() : '';
  if (isAbsolute(given)) return reachablePath(resolve(given));
  const parts = given.split(/[\\/]/).filter((part) => part !== '' && part !== '.');
  return joinNames(defaultOutputRoot(host), parts);
}
