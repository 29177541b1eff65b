/** What file systems allow for a whole name. */
const longestNameBytes = 255;
/** Most Windows programs can't open a longer path. */
export const longestWindowsPath = 259;

/** Shortens a name so that it fits together with `ending`, on Windows also into the path of `folder`. */
export function shortenName(
  name: string,
  ending: string,
  folder: string,
  platform: string = process.platform,
): string {
  const isTooLong = (start: string) =>
    Buffer.byteLength(start + ending) > longestNameBytes ||
    (platform === 'win32' && `${folder}\\${start}${ending}`.length > longestWindowsPath);
  // By code points, so that no surrogate pair is split.
  const characters = [...name];
  while (characters.length > 1 && isTooLong(characters.join(''))) characters.pop();
  return characters.join('');
}
