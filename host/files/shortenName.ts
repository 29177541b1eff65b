/** What file systems allow for a whole name. */
const longestNameBytes = 255;

/** Shortens a name so that it fits the file system's byte limit together with `ending`. */
export function shortenName(name: string, ending: string): string {
  const room = longestNameBytes - Buffer.byteLength(ending);
  // By code points, so that no surrogate pair is split.
  const characters = [...name];
  while (Buffer.byteLength(characters.join('')) > room) characters.pop();
  return characters.join('');
}
