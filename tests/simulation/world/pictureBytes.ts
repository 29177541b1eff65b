const START = '\x89PNG\r\n\x1a\n';
const END = '\0\0\0\0IEND';

/** A stand-in for a picture: its name between the marks by which the host recognises a whole PNG. */
export const pictureBytes = (name: string): Buffer => Buffer.from(START + name + END, 'latin1');

/** Empty for anything but a whole picture. */
export function pictureName(bytes: Uint8Array): string {
  const text = Buffer.from(bytes).toString('latin1');
  return text.startsWith(START) && text.endsWith(END) ? text.slice(START.length, -END.length) : '';
}
