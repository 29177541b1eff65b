/*
 * Takes in files by two ways that both end in an asset. A direct upload runs in three calls:
 * prepare opens a slot, a PUT stores the bytes and notes them on that slot, and complete turns the
 * slot into an asset. A multipart upload does it all in one request. Both ways use `checkFile` for
 * kind, format and size, though the direct one applies it to the size the client declares.
 */
import type { Readable } from 'node:stream';
// Declares `request.parts` also where these routes are used without the server.
import type {} from '@fastify/multipart';
import type { Route, SignedInCall } from '../http/Call';
import { text } from '../http/read';
import { Refusal } from '../http/refusals';
import type { SavedFile } from '../state/Files';
import { fileTypeOf, fileTypes } from '../state/fileTypes';
import type { Asset } from '../state/Uploads';

const kinds = new Set([
  'product',
  'image',
  'scene',
  'model',
  'reference',
  'video_prompt_image',
  'video_reference',
  'motion_reference',
  'action_reference',
  'video',
  'audio',
  'audio_reference',
  'recharge_proof',
  'proof',
  'payment_proof',
  'ticket_attachment',
  'attachment',
]);
const megabyte = 1024 * 1024;
/**
 * Sizes in bytes, used both in the published config and in `checkFile`, so that clients are told
 * the limits that are applied.
 */
const limits = { picture: 20 * megabyte, video: 500 * megabyte };

export const uploadRoutes: Route[] = [
  {
    method: 'GET',
    path: '/client/upload/config',
    form: 'wrappable',
    handle: () => ({
      preferred_mode: 'oss_direct',
      direct_upload_enabled: true,
      server_upload_enabled: true,
      server_upload_url: '/client/upload/file',
      max_bytes: limits.picture,
      video_max_bytes: limits.video,
      direct_max_bytes: limits.picture,
      direct_video_max_bytes: limits.video,
      allowed_extensions: Object.keys(fileTypes),
    }),
  },
  {
    method: 'POST',
    path: '/client/upload/prepare',
    form: 'wrappable',
    kind: 'prepare',
    // Checks the file before any bytes exist, going by what the client says of it. A missing size
    // becomes NaN, which `checkFile` refuses. Without a content type the file counts as
    // `application/octet-stream` and falls under the picture limit.
    handle({ state, account, body }) {
      const name = text(body.filename, body.fileName);
      const type = text(body.contentType, body.content_type) || 'application/octet-stream';
      const kind = text(body.kind);
      checkFile(kind, name, type, Number(body.size));
      const slot = state.uploads.prepare(account, kind, name, type);
      return {
        upload_url: `${state.origin}/storage/${slot.objectKey}?signature=${slot.uploadId}`,
        object_key: slot.objectKey,
        upload_id: slot.uploadId,
        headers: { 'Content-Type': type },
        content_type: type,
      };
    },
  },
  {
    method: 'POST',
    path: '/client/upload/complete',
    form: 'wrappable',
    handle({ state, account, body, entry }) {
      const slot = state.uploads.slots.get(text(body.uploadId, body.upload_id));
      const objectKey = text(body.objectKey, body.object_key);
      // The bytes must have arrived, and both account and object key must match the slot. All of
      // these cases give the same refusal.
      if (!slot?.stored || slot.owner !== account || slot.objectKey !== objectKey) {
        throw new Refusal('nothingStored');
      }
      const { owner, kind, name, type, stored } = slot;
      // A repeated call finds the asset already set and returns it, instead of adding a second
      // one.
      slot.asset ??= state.uploads.addAsset({ owner, kind, name, type, ...stored });
      entry.upload = { asset: slot.asset.id, kind: slot.kind, name: slot.name };
      return assetReply(slot.asset);
    },
  },
  {
    method: 'POST',
    path: '/client/upload/file',
    form: 'wrappable',
    handle: takeMultipart,
  },
];

/** Where a prepared upload's bytes go; like any object storage it knows no login. */
export const storageRoutes: Route[] = [
  {
    method: 'PUT',
    path: '/storage/uploads/:owner/:uploadId',
    form: 'bare',
    kind: 'storage',
    open: true,
    // Finds the slot by its upload id and passes the request body on as a stream, not as parsed
    // data.
    async handle({ state, params, request, entry }) {
      const slot = state.uploads.slots.get(params.uploadId ?? '');
      if (!slot) throw new Refusal('nothingStored', 'no such upload slot');
      const { url, size, sha256 } = await state.files.save(slot.owner, slot.name, request.body as Readable);
      // This is what lets the complete call succeed; until it is set, that call answers that
      // nothing is stored. The hash goes to the entry alone.
      slot.stored = { url, size };
      entry.upload = { kind: slot.kind, name: slot.name, type: slot.type, size, sha256 };
      return { success: true };
    },
  },
];

/**
 * Reads all parts before judging them, so the `kind` field may come before or after the file. When
 * several files are sent, the last one becomes the asset.
 */
export async function takeMultipart({ state, account, request, entry }: SignedInCall) {
  let kind = '';
  let file: (SavedFile & { name: string; type: string }) | null = null;
  // The type is not known yet, so the larger limit applies while reading. A picture of 30 MB gets
  // through here and is refused by `checkFile` afterwards.
  for await (const part of request.parts({ limits: { fileSize: limits.video } })) {
    if (part.type === 'field') {
      if (part.fieldname === 'kind') kind = String(part.value);
      continue;
    }
    // The part's stream has to be read to its end before the loop can go on to the next part.
    const saved = await state.files.save(account, part.filename, part.file);
    file = { name: part.filename, type: part.mimetype, ...saved };
    // Whether a file was cut off at the limit is known only once its stream has been read, so this
    // has to follow the save.
    if (part.file.truncated) throw new Refusal('fileTooLarge');
  }
  if (!file) throw new Refusal('badRequest', 'no part named file');
  checkFile(kind, file.name, file.type, file.size);
  // The hash is split off because it belongs in the entry and not in the asset.
  const { sha256, ...facts } = file;
  const asset = state.uploads.addAsset({ owner: account, kind, ...facts });
  entry.upload = { asset: asset.id, kind, name: file.name, type: file.type, size: file.size, sha256 };
  return assetReply(asset);
}

function checkFile(kind: string, name: string, type: string, size: number): void {
  if (!kinds.has(kind)) throw new Refusal('unsupportedKind', kind);
  if (!fileTypeOf(name)) throw new Refusal('unsupportedFormat', name);
  // Audio shares the video limit, and every other type gets the picture limit. The type sets the
  // limit, while the format is judged by the file name.
  const most = /^(video|audio)\//.test(type) ? limits.video : limits.picture;
  // Written as a negation so that NaN is refused too, which `size < 0 || size > most` would let
  // through. An empty file of 0 bytes passes.
  if (!(size >= 0 && size <= most)) throw new Refusal('fileTooLarge', String(size));
}

const assetReply = (asset: Asset) => ({
  asset_id: asset.id,
  url: asset.url,
  file_name: asset.name,
  content_type: asset.type,
  size: asset.size,
});
