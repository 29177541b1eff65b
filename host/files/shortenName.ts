/** What file systems allow for a whole name. */
const longestNameBytes = 255;

/** The beginning of a name that leaves room for what is still to come. A Chinese character takes three bytes. */
export function shortenName(name: string, ending: string): string {
  const room = longestNameBytes - Buffer.byteLength(ending);
  let short = name;
  while (Buffer.byteLength(short) > room) short = short.slice(0, -1);
  return short;
}
