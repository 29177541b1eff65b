import type { FileContent } from './FileContent';
import { detectImageExtension, isBoxFile } from './fileSignatures';

const CHUNK = 65_536;
/** Bounds the walk through a file's segments or boxes. A file with more counts as whole. */
const MOST_PARTS = 10_000;

const PNG_END = Buffer.from('\0\0\0\0IEND', 'latin1');
const JPEG_END = Buffer.from([0xff, 0xd9]);
const JPEG_SCAN = 0xda;

/**
 * Whether a picture or video ends before its own structure says it does. Data after the end is fine: some generators
 * append labels there. False for unknown formats.
 */
export async function isTruncated(content: FileContent): Promise<boolean> {
  const head = await content.read(0, 32);
  if (isBoxFile(head)) return hasCutBox(content);
  switch (detectImageExtension(head)) {
    case 'png':
      return !(await contains(content, PNG_END, 0));
    case 'jpg':
      return !(await contains(content, JPEG_END, await jpegScanStart(content)));
    case 'webp':
      return head.readUInt32LE(4) + 8 > content.size;
    case 'bmp':
      return head.readUInt32LE(2) > content.size;
    case 'gif':
      return isCutGif(await content.read(0, content.size));
    default:
      return false;
  }
}

/** Searches from the end, where the marker usually is. */
async function contains(content: FileContent, marker: Buffer, from: number): Promise<boolean> {
  for (let end = content.size; end > from; end -= CHUNK) {
    const start = Math.max(from, end - CHUNK);
    if ((await content.read(start, end - start + marker.length)).includes(marker)) return true;
  }
  return false;
}

/** The segments before the picture's own data can hold a thumbnail, with an end marker of its own. */
async function jpegScanStart(content: FileContent): Promise<number> {
  let position = 2;
  for (let segment = 0; segment < MOST_PARTS; segment++) {
    const header = await content.read(position, 4);
    if (header.length < 4 || header[0] !== 0xff || header[1] === JPEG_SCAN) break;
    position += header[1] === 0xff ? 1 : 2 + header.readUInt16BE(2);
  }
  return position;
}

async function hasCutBox(content: FileContent): Promise<boolean> {
  let position = 0;
  for (let box = 0; box < MOST_PARTS && position < content.size; box++) {
    const header = await content.read(position, 16);
    const type = header.toString('latin1', 4, 8);
    const isLarge = header.length === 16 && header.readUInt32BE(0) === 1;
    const size = isLarge ? Number(header.readBigUInt64BE(8)) : type && header.readUInt32BE(0);
    // A size of 0 means "to the end of the file".
    if (!size) return false;
    position += size;
    if (position > content.size) return /^(?:ftyp|meta|moov|moof|mdat)$/.test(type);
  }
  return false;
}

function isCutGif(bytes: Buffer): boolean {
  const paletteSize = (flags = 0) => (flags & 0x80 ? 3 << ((flags & 7) + 1) : 0);
  let position = 13 + paletteSize(bytes[10]);
  // Extensions and frames, each followed by blocks that start with their length.
  while (bytes[position] === 0x21 || bytes[position] === 0x2c) {
    position += bytes[position] === 0x21 ? 2 : 11 + paletteSize(bytes[position + 9]);
    while (bytes[position]) position += 1 + (bytes[position] ?? 0);
    position += 1;
  }
  return position > bytes.length;
}
