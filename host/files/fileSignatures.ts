import { extname } from 'node:path';
import { hasHttpScheme } from '../../contracts/values/addresses';
import { withFileContent } from './FileContent';

// File type detection by signature. The tables differ on purpose: a paid result is kept under its likeliest extension,
// while untrusted files must be identified for certain.

/** Enough for every test here but the one of WebM. */
const signatureLength = 512;

const startsWith = (bytes: Uint8Array, text: string, offset = 0): boolean =>
  latin(bytes, offset, offset + text.length) === text;

const latin = (bytes: Uint8Array, start: number, end: number): string =>
  String.fromCharCode(...bytes.subarray(start, end));

const isPng = (bytes: Uint8Array): boolean => startsWith(bytes, '\x89PNG');
const isJpeg = (bytes: Uint8Array): boolean => startsWith(bytes, '\xff\xd8\xff');
const isWebp = (bytes: Uint8Array): boolean => startsWith(bytes, 'RIFF') && startsWith(bytes, 'WEBP', 8);
const isGif = (bytes: Uint8Array): boolean => startsWith(bytes, 'GIF87a') || startsWith(bytes, 'GIF89a');
const isTiff = (bytes: Uint8Array): boolean => startsWith(bytes, 'II*\0') || startsWith(bytes, 'MM\0*');
/** Many texts begin with "BM"; the four reserved bytes after the size are always zero. */
const isBmp = (bytes: Uint8Array): boolean => startsWith(bytes, 'BM') && startsWith(bytes, '\0\0\0\0', 6);

/** ISO base media files (MP4, MOV, AVIF, HEIC), which differ by their brand. */
export const isBoxFile = (bytes: Uint8Array): boolean => startsWith(bytes, 'ftyp', 4);

const plainImages: [(bytes: Uint8Array) => boolean, string][] = [
  [isPng, 'png'],
  [isJpeg, 'jpg'],
  [isWebp, 'webp'],
  [isGif, 'gif'],
];

const findExtension = (table: typeof plainImages, bytes: Uint8Array): string =>
  table.find(([matches]) => matches(bytes))?.[1] ?? '';

/** The extension of a picture, or "" for anything else. */
export function detectImageExtension(bytes: Uint8Array): string {
  if (bytes.length < 12) return '';
  if (!isBoxFile(bytes)) return findExtension([...plainImages, [isTiff, 'tif'], [isBmp, 'bmp']], bytes);
  const brands = boxBrands(bytes);
  if (brands.some((brand) => /^avi[fs]$/.test(brand))) return 'avif';
  return /^(?:hei[cmsx]|hev[cmsx]|mif1|msf1)$/.test(brands[0] ?? '') ? 'heic' : '';
}

/** The main brand, then those that the file is compatible with. */
function boxBrands(bytes: Uint8Array): string[] {
  const end = Math.min(
    new DataView(bytes.buffer, bytes.byteOffset).getUint32(0),
    bytes.length,
    signatureLength,
  );
  const compatible = latin(bytes, 16, end).match(/.{4}/gs) ?? [];
  return [latin(bytes, 8, 12), ...compatible];
}

/** The extension of a video, or "" for anything else. */
export function detectVideoExtension(bytes: Uint8Array): string {
  if (bytes.length < 16) return '';
  if (!isBoxFile(bytes)) return latin(bytes, 0, 4_096).includes('webm') ? 'webm' : '';
  const brand = latin(bytes, 8, 12);
  if (brand === 'qt  ') return 'mov';
  return /^(?:iso[m2-6]|mp4[12]|avc1|dash|M4V )$/.test(brand) ? 'mp4' : '';
}

const resultExtensions: Record<string, string> = {
  'image/png': 'png',
  'image/jpeg': 'jpg',
  'image/jpg': 'jpg',
  'image/webp': 'webp',
  'image/gif': 'gif',
  'video/mp4': 'mp4',
  'video/webm': 'webm',
  'video/quicktime': 'mov',
  'audio/mpeg': 'mp3',
  'audio/wav': 'wav',
  'audio/mp4': 'm4a',
  'audio/x-m4a': 'm4a',
  'audio/aac': 'aac',
  'audio/ogg': 'ogg',
  'audio/flac': 'flac',
};

/** A type without what follows its ";", such as a character set. */
export const plainContentType = (contentType: string): string =>
  (contentType.split(';')[0] ?? '').trim().toLowerCase();

const extensionFromContentType = (contentType: string): string =>
  resultExtensions[plainContentType(contentType)] ?? '';

/** MP3 and AAC files may start with any frame: the second byte tells them apart. */
const sounds: typeof plainImages = [
  [(bytes) => startsWith(bytes, 'RIFF') && startsWith(bytes, 'WAVE', 8), 'wav'],
  [(bytes) => startsWith(bytes, 'OggS'), 'ogg'],
  [(bytes) => startsWith(bytes, 'fLaC'), 'flac'],
  [(bytes) => /^(?:ID3|\xff[\xe2\xe3\xf2\xf3\xfa\xfb])/.test(latin(bytes, 0, 3)), 'mp3'],
  [(bytes) => /^\xff[\xf0\xf1\xf8\xf9]/.test(latin(bytes, 0, 2)), 'aac'],
];

/** For results: any other box file is taken for the video that it most likely is. */
function extensionFromBytes(bytes: Uint8Array): string {
  if (bytes.length < 12) return '';
  if (!isBoxFile(bytes)) return findExtension([...plainImages, ...sounds], bytes);
  if (startsWith(bytes, 'M4A ', 8)) return 'm4a';
  return latin(bytes, 8, 16).toLowerCase().includes('avif') ? 'avif' : 'mp4';
}

const noBytes = new Uint8Array();

/** Of pictures, videos and sounds. An address may name anything, also a program that a double click would run. */
const mediaExtension =
  /^(?:png|jpe?g|webp|gif|bmp|tiff?|avif|hei[cf]|mp4|m4v|mov|webm|mkv|avi|mp3|wav|m4a|aac|ogg|flac)$/;

/** A result's extension: as declared, else as its bytes tell, else out of its address or path; else "bin". */
export function extensionFromAsset(asset: string, contentType = '', bytes: Uint8Array = noBytes): string {
  const named = extensionOfName(asset);
  return (
    extensionFromContentType(contentType) ||
    extensionFromBytes(bytes) ||
    (mediaExtension.test(named) ? named : 'bin')
  );
}

function extensionOfName(asset: string): string {
  // A path with a drive letter would parse as an address too, and lose all that follows a "#".
  if (!hasHttpScheme(asset)) return extname(asset).slice(1).toLowerCase();
  return /\.([a-z0-9]{2,5})$/i.exec(new URL(asset).pathname)?.[1]?.toLowerCase() ?? '';
}

export const readSignature = (path: string, length = signatureLength): Promise<Uint8Array> =>
  withFileContent(path, (content) => content.read(0, length));
