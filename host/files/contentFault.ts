import type { FileContent } from './FileContent';
import { extensionFromAsset, plainContentType } from './fileSignatures';
import { isTruncated } from './isTruncated';

/** What a download must be: a picture, video or sound; a plain text, such as subtitles; or anything at all. */
export type ExpectedContent = 'media' | 'text' | 'any';

/** Shorter than any file signature. */
const LEAST_BYTES = 12;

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
  const isKnown = expected === 'media' && extensionFromAsset('', '', head) !== 'bin';
  const isOther = expected === 'text' ? DOCUMENT_START.test(head.toString()) : isText(head) || isGzip(head);
  if (!isKnown && (isDocument || isOther)) return 'content_wrong';
  return (await isTruncated(content)) ? 'content_incomplete' : undefined;
}
