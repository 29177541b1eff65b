/*
 * Holds the calls that the sample scripts share: a POST that throws when refused, a picture made
 * ready for upload, and the three-step direct upload built on both.
 */
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import sharp from 'sharp';
import { projectRoot } from '../projectRoot';
import type { PlainClient } from '../testing/plainClient';

/** A refused sample would otherwise just be missing. */
export async function post(
  client: PlainClient,
  path: string,
  body: unknown,
  headers: Record<string, string> = {},
) {
  const reply = await client.call('POST', path, body, headers);
  if (reply.status >= 400) throw new Error(`Sample refused at ${path}: ${JSON.stringify(reply.body)}`);
  return reply.body;
}

/** One of the service's own pictures, as JPEG. */
export const samplePhoto = async (name: string): Promise<Buffer> =>
  sharp(await readFile(join(projectRoot(), 'service/pictures', `${name}.webp`)))
    .resize({ width: 720, withoutEnlargement: true })
    .jpeg()
    .toBuffer();

/**
 * Takes the same way as a client: prepare, PUT, complete. The JPEG is made first because prepare
 * asks for its size.
 */
export async function upload(
  client: PlainClient,
  picture: string,
  kind: string,
): Promise<{ asset_id: string; url: string }> {
  const bytes = await samplePhoto(picture);
  const file = { filename: `${picture}.jpg`, content_type: 'image/jpeg', size: bytes.length, kind };
  const slot = await post(client, '/client/upload/prepare', file);
  // The reply is read to its end but not judged. If the bytes were not stored, the complete call
  // below is refused and `post` throws.
  await (await client.send(slot.upload_url, { method: 'PUT', headers: slot.headers, body: bytes })).text();
  // The slot is sent back whole, as it already holds the `upload_id` and `object_key` that this
  // call looks for.
  return post(client, '/client/upload/complete', slot);
}
