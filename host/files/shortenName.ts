/** What file systems allow for a whole name. */
const longestNameBytes = 255;

/** The beginning of a name that leaves room for what is still to come. A Chinese character takes three bytes. */
export function shortenName(name: string, ending: string): string {
  const room = longestNameBytes - Buffer.byteLength(ending);
  // By whole characters, some of which are pairs in a text.
  const characters = [...name];
  while (Buffer.byteLength(characters.join('')) > room) characters.pop();
  return characters.join('');
}
