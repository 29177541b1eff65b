import type { FileContent } from '../files/FileContent';
import { extensionFromAsset, plainContentType } from '../files/fileSignatures';
import { isTruncated } from '../files/isTruncated';

/** Shorter than any file signature. */
const LEAST_BYTES = 12;

const DOCUMENT_TYPE = /^text\/html$|[/+](?:json|xml)$/;

/** Every binary format has control characters near its start. UTF-16 has them too, but starts with its mark. */
const isText = (head: Buffer): boolean =>
  [0xfffe, 0xfeff].includes(head.readUInt16BE()) ||
  head.every((byte) => byte >= 0x20 || (byte >= 9 && byte <= 13));

/** Compressed without saying so in `content-encoding`: no program would open it as a picture. */
const isGzip = (head: Buffer): boolean => head.readUIntBE(0, 3) === 0x1f8b08;

/**
 * Whether a download can be the result itself. Servers and gateways also answer 200 with an error document, or stop
 * halfway. An unknown binary format passes: it was paid for.
 */
export async function isWholeResult(content: FileContent, contentType: string): Promise<boolean> {
  if (content.size < LEAST_BYTES) return false;
  const head = await content.read(0, 512);
  const isKnown = extensionFromAsset('', '', head) !== 'bin';
  const isDocument = DOCUMENT_TYPE.test(plainContentType(contentType)) || isText(head) || isGzip(head);
  return (isKnown || !isDocument) && !(await isTruncated(content));
}
