import type { Response } from 'undici';
import { PublicAssetError } from './PublicAssetError';
import { withinLimit } from './publicHttpAsset';

/** Far more than any text of the service. */
const MAX_TEXT_BYTES = 128 * 1024 * 1024;

/** The whole body. The limit counts unpacked bytes: a reply may never end, or be packed a thousandfold. */
export async function readReplyBytes({ headers, body }: Response, maxBytes: number): Promise<Uint8Array> {
  if (Number(headers.get('content-length')) > maxBytes) {
    await body?.cancel();
    throw new PublicAssetError('asset_too_large');
  }
  const chunks: Uint8Array[] = [];
  for await (const chunk of withinLimit(body ?? [], maxBytes)) chunks.push(chunk);
  return new Uint8Array(Buffer.concat(chunks));
}

export const readReplyText = async (reply: Response): Promise<string> =>
  new TextDecoder().decode(await readReplyBytes(reply, MAX_TEXT_BYTES));
