/*
 * Checks how a file's extension is found from its first bytes, its declared type and its address.
 * One table sends the same bytes through the picture, video and result detectors, whose answers
 * may differ; a second leaves the bytes out, so that only type and name decide.
 */
import { expect, it } from 'vitest';
import { detectImageExtension, detectVideoExtension, extensionFromAsset } from './fileSignatures';

const bytes = (start: string): Uint8Array => Buffer.from(start.padEnd(64, '.'), 'latin1');
/**
 * The size 0x1c is 28, so compatible brands are read from bytes 16 to 28. `brands` lands at byte 8
 * and needs four filler bytes between the main brand and the others.
 */
const box = (brands: string): Uint8Array => bytes(`\0\0\0\x1cftyp${brands}`);

// With `avif` first at byte 16, the picture detector finds it among the compatible brands, while
// the result detector looks only at bytes 8 to 16 and answers mp4.
it.each([
  ['PNG', bytes('\x89PNG\r\n\x1a\n'), 'png', '', 'png'],
  ['JPEG', bytes('\xff\xd8\xff\xe0'), 'jpg', '', 'jpg'],
  ['WebP', bytes('RIFF....WEBPVP8 '), 'webp', '', 'webp'],
  ['GIF', bytes('GIF89a'), 'gif', '', 'gif'],
  ['bitmap', bytes('BM\x10\x20\0\0\0\0\0\0'), 'bmp', '', 'bin'],
  ['text that begins like a bitmap', bytes('BMW is a maker of cars'), '', '', 'bin'],
  ['TIFF', bytes('II*\0'), 'tif', '', 'bin'],
  ['AVIF', box('avif\0\0\0\0mif1'), 'avif', '', 'avif'],
  ['AVIF by a compatible brand', box('mif1\0\0\0\0avif'), 'avif', '', 'mp4'],
  ['HEIC', box('heic\0\0\0\0mif1'), 'heic', '', 'mp4'],
  ['MP4', box('isom\0\0\x02\0isom'), '', 'mp4', 'mp4'],
  ['QuickTime', box('qt  \0\0\0\0qt  '), '', 'mov', 'mp4'],
  ['WebM', bytes('\x1aE\xdf\xa3.......B\x82\x84webm'), '', 'webm', 'bin'],
  ['an unknown brand', box('3gp4\0\0\0\0'), '', '', 'mp4'],
  ['M4A', box('M4A \0\0\0\0'), '', '', 'm4a'],
  ['WAV', bytes('RIFF....WAVEfmt '), '', '', 'wav'],
  ['MP3', bytes('\xff\xfb\x90\x64'), '', '', 'mp3'],
  ['AAC', bytes('\xff\xf1\x50\x80'), '', '', 'aac'],
  ['UTF-16 text', bytes('\xff\xfea\0b\0'), '', '', 'bin'],
])('%s: as a picture, as a video, as a result', (_, content, picture, video, result) => {
  expect([
    detectImageExtension(content),
    detectVideoExtension(content),
    extensionFromAsset('', '', content),
  ]).toEqual([picture, video, result]);
});

it.each([
  ['https://x.test/a/result.JPEG?x=1.png', '', 'jpeg'],
  ['https://x.test/a/result', 'Video/QuickTime; charset=x', 'mov'],
  ['https://x.test/a/sound', 'audio/mp4', 'm4a'],
  ['https://x.test/a.b/result', '', 'bin'],
  ['https://x.test/setup.exe', 'application/octet-stream', 'bin'],
  ['/图片/a.svg', '', 'bin'],
  ['C:\\新款#1\\a.WebP', '', 'webp'],
  ['/图片/a.PNG', '', 'png'],
  ['/图片.d/a', '', 'bin'],
])('%s declared as "%s" is called %s', (asset, contentType, extension) => {
  expect(extensionFromAsset(asset, contentType)).toBe(extension);
});

it('reads only the head of a box that claims 4 GB', () => {
  // Brands are read up to byte 512 at most, whatever size the box claims; spreading the whole
  // megabyte into `String.fromCharCode` could exceed the engine's argument limit.
  const file = Buffer.alloc(1 << 20, 'x');
  file.write('\xff\xff\xff\xffftypheic', 'latin1');
  expect(detectImageExtension(file)).toBe('heic');
});
