import type { FileContent } from './FileContent';
import { extensionFromAsset, plainContentType } from './fileSignatures';
import { isTruncated } from './isTruncated';
import { openPicture } from './openPicture';

/**
 * What a download must be: a picture, video or sound; one that the service has made; a plain text, such as subtitles;
 * or anything at all.
 */
export type ExpectedContent = 'media' | 'result' | 'text' | 'any';

/** Shorter than any file signature. */
const LEAST_BYTES = 12;

/** Filter programs answer with a picture of one pixel in place of one that they block. */
const LEAST_RESULT_SIDE = 16;
/** No picture with such short sides is larger. */
const MOST_PLACEHOLDER_BYTES = 65_536;

async function isPlaceholder(content: FileContent): Promise<boolean> {
  if (content.size > MOST_PLACEHOLDER_BYTES) return false;
  const size = await openPicture(await content.read(0, content.size))
    .metadata()
    .catch(() => null);
  return size !== null && Math.max(size.width, size.height) < LEAST_RESULT_SIDE;
}

const DOCUMENT_TYPE = /^text\/html$|[/+](?:json|xml)$/;
const DOCUMENT_START = /^\ufeff?\s*[<{]/;

/** Every binary format has control characters near its start. UTF-16 has them too, but starts with its mark. */
const isText = (head: Buffer): boolean =>
  [0xfffe, 0xfeff].includes(head.readUInt16BE()) ||
  head.every((byte) => byte >= 0x20 || (byte >= 9 && byte <= 13));

/** Compressed without saying so in `content-encoding`: no program would open it as a picture. */
const isGzip = (head: Buffer): boolean => head.readUIntBE(0, 3) === 0x1f8b08;

/**
 * Why a download can't be the file itself; nothing when it can. Servers and gateways also answer 200 with an error
 * document, or stop halfway. An unknown binary format passes as media: it was paid for.
 */
export async function contentFault(
  content: FileContent,
  contentType: string,
  expected: ExpectedContent = 'media',
): Promise<'content_wrong' | 'content_incomplete' | undefined> {
  if (expected === 'any') return undefined;
  if (content.size < LEAST_BYTES) return 'content_incomplete';
  const head = await content.read(0, 512);
  const isDocument = DOCUMENT_TYPE.test(plainContentType(contentType));
  const isKnown = expected !== 'text' && extensionFromAsset('', '', head) !== 'bin';
  const isOther = expected === 'text' ? DOCUMENT_START.test(head.toString()) : isText(head) || isGzip(head);
  if (!isKnown && (isDocument || isOther)) return 'content_wrong';
  if (expected === 'result' && (await isPlaceholder(content))) return 'content_wrong';
  return (await isTruncated(content)) ? 'content_incomplete' : undefined;
}
