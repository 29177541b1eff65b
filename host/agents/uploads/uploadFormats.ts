/**
 * Holds the upload kinds, the types that file extensions stand for, and the test of a file's
 * content against such a type. An upload must agree on all three: the kind gives a family, the
 * extension a type within it, and the first bytes must fit that type.
 */
const videoKinds = ['video_reference', 'motion_reference', 'action_reference', 'video'];
const audioKinds = ['audio', 'audio_reference'];
const imageKinds = [
  'product',
  'image',
  'scene',
  'model',
  'reference',
  'video_prompt_image',
  'recharge_proof',
  'proof',
  'payment_proof',
  'ticket_attachment',
  'attachment',
];

export const externalUploadKinds = [...imageKinds, ...videoKinds, ...audioKinds];

/**
 * A kind in neither list counts as an image, so a new video or audio kind must be added to its
 * list.
 */
export const familyOfKind = (kind: string): string =>
  videoKinds.includes(kind) ? 'video/' : audioKinds.includes(kind) ? 'audio/' : 'image/';

/**
 * Keys are lower case with the dot, so callers lower the extension before looking it up.
 */
export const uploadFormats: Readonly<Record<string, string>> = {
  '.png': 'image/png',
  '.jpg': 'image/jpeg',
  '.jpeg': 'image/jpeg',
  '.webp': 'image/webp',
  '.bmp': 'image/bmp',
  '.mp4': 'video/mp4',
  '.m4v': 'video/mp4',
  '.mov': 'video/quicktime',
  '.webm': 'video/webm',
  '.mp3': 'audio/mpeg',
  '.wav': 'audio/wav',
  '.m4a': 'audio/mp4',
  '.aac': 'audio/aac',
  '.ogg': 'audio/ogg',
};

/** Whether a file's first bytes fit the type that its name declares. */
export function matchesSignature(head: Buffer, mime: string): boolean {
  // Latin-1 turns each byte into one character, which makes this an exact byte comparison; a head
  // that is too short simply fails.
  const has = (text: string, offset = 0) => head.toString('latin1', offset, offset + text.length) === text;
  // The second byte 0xfb gives 0xe0 under the MPEG mask 0xe0 and passes. Under the AAC mask 0xf6
  // it gives 0xf2, not 0xf0, and fails.
  const hasFrameSync = (mask: number, bits: number) => head[0] === 0xff && ((head[1] ?? 0) & mask) === bits;
  const isBox = has('ftyp', 4);
  const matches: Record<string, boolean> = {
    'image/png': has('\x89PNG\r\n\x1a\n'),
    'image/jpeg': has('\xff\xd8\xff'),
    'image/webp': has('RIFF') && has('WEBP', 8),
    'image/bmp': has('BM'),
    'image/avif': isBox && /avi[fs]/.test(head.toString('latin1', 8, 32)),
    'video/mp4': isBox,
    'video/quicktime': isBox,
    'video/webm': has('\x1a\x45\xdf\xa3') && head.includes('webm'),
    'audio/mp4': isBox,
    'audio/wav': has('RIFF') && has('WAVE', 8),
    'audio/ogg': has('OggS'),
    'audio/mpeg': has('ID3') || hasFrameSync(0xe0, 0xe0),
    'audio/aac': hasFrameSync(0xf6, 0xf0),
  };
  // A type without an entry gives undefined and is refused.
  return matches[mime] === true;
}
