import { join } from 'node:path';
import { safeFilePart } from '../../contracts/values/safeFilePart';
import { longestWindowsPath } from './shortenName';
import { usableName } from './usableName';

/** For the name of a file inside the folder. */
const fileRoom = 80;
const shortestName = 16;

/**
 * The path of a folder whose names come from users or pages. On Windows, the longest names are shortened so that
 * programs can open the files inside.
 */
export function joinNames(
  folder: string,
  names: readonly unknown[],
  platform: string = process.platform,
): string {
  const parts = names.map((name) => usableName(safeFilePart(String(name)), platform));
  while (platform === 'win32' && join(folder, ...parts).length + fileRoom > longestWindowsPath) {
    const longest = parts.reduce((a, b) => (b.length > a.length ? b : a), '');
    if (longest.length <= shortestName) break;
    parts[parts.indexOf(longest)] = usableName([...longest].slice(0, -1).join(''), platform);
  }
  return join(folder, ...parts);
}
