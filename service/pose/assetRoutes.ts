/*
 * Serves the picture side of posing: uploads, the template library, the lists of reference photos,
 * and the drawn figures themselves. An upload is saved as a file and then recorded by
 * `addPoseAsset` in the pose state, which the other routes read. A reference photo is listed among
 * the uploads from the start, and among the ready assets once it carries a `conditionReceiptId`,
 * which confirming a mannequin sets on the same record.
 */
import { readFile } from 'node:fs/promises';
import type { Readable } from 'node:stream';
import { alreadySent, type Route, type SignedInCall } from '../http/Call';
import { Refusal } from '../http/refusals';
import { orderedValue } from '../scenarios/ScenarioBook';
import {
  figureOfDigest,
  figurePath,
  figurePreviewUrl,
  isFigure,
  mannequinCondition,
  poseTemplate,
} from './poseFigures';
import { digestOf, type PoseAsset, pageOf, poseState } from './poseState';

const prefix = '/client/pose';
/**
 * Doubles as the list of accepted types. The lookup is exact, so a content type with parameters
 * after it is refused.
 */
const extensions: Record<string, string> = { 'image/jpeg': 'jpg', 'image/png': 'png', 'image/avif': 'avif' };
const maxBytes = 20 * 1024 * 1024;

export const assetUploadRoute: Route = {
  method: 'POST',
  path: `${prefix}/assets`,
  form: 'wrappable',
  async handle(call) {
    const { state, account, query, request, entry } = call;
    const { kind = '', filename } = query;
    const mime = request.headers['content-type'] ?? '';
    // Kind and type are checked before `save` reads the stream, so a request refused for either
    // stores no file.
    if (!['customer', 'reference', 'depth'].includes(kind)) throw new Refusal('unsupportedKind');
    if (!extensions[mime]) throw new Refusal('unsupportedFormat');
    const { url, size, sha256 } = await state.files.save(
      account,
      `photo.${extensions[mime]}`,
      request.body as Readable,
    );
    // The size is known only after saving. Exactly 20971520 bytes still pass; one more is refused
    // and gets no pose asset.
    if (size > maxBytes) throw new Refusal('fileTooLarge');
    const { assetId } = addPoseAsset(call, { kind, sha256, url });
    entry.upload = { kind, name: filename, type: mime, size, sha256, asset: assetId };
    return { assetId, kind, size, mime, createdAt: state.clock.stamp() };
  },
};

/** The same bytes get the same id. */
export function addPoseAsset(
  call: Pick<SignedInCall, 'state' | 'account'>,
  upload: Omit<PoseAsset, 'assetId'>,
): PoseAsset {
  const { assets } = poseState(call);
  // The kind is part of the digest: one photo sent as `customer` and as `reference` gives two
  // assets.
  const assetId = `pa_${digestOf(call.account.id, upload.kind, upload.sha256)}`;
  // The earlier record wins over the new upload, so sending a photo again keeps its
  // `conditionReceiptId` and with it the free confirmation. Setting a key that the map already has
  // doesn't move it, so the photo keeps its place in the lists too.
  const asset = assets.get(assetId) ?? { assetId, ...upload };
  assets.set(assetId, asset);
  return asset;
}

export function findPoseAsset(call: SignedInCall, assetId = ''): PoseAsset {
  const asset = poseState(call).assets.get(assetId);
  if (!asset) throw new Refusal('unknownRecord', `no pose asset ${assetId}`);
  return asset;
}

/** Newest first. */
const references = (call: SignedInCall) =>
  [...poseState(call).assets.values()].filter(({ kind }) => kind === 'reference').reverse();

const uploadedItem = ({ assetId, url }: PoseAsset) => ({
  status: 'uploaded',
  referenceAssetId: assetId,
  referencePreviewUrl: url,
});

export const assetRoutes: Route[] = [
  {
    method: 'GET',
    path: `${prefix}/templates`,
    form: 'wrappable',
    handle(call) {
      // A scenario can set the size of the library; without one it has 60 templates, `pose_t0000`
      // to `pose_t0059`.
      const length = Number(orderedValue(call, 'poseLibrarySize') ?? 60);
      const templates = Array.from({ length }, (_, index) => poseTemplate(call.state.origin, index));
      return pageOf(templates, call.query, 50);
    },
  },
  {
    method: 'GET',
    path: `${prefix}/assets`,
    form: 'wrappable',
    handle(call) {
      // `uploadedItem` sets the status to `uploaded`, so `ready` must come after its spread to
      // replace it.
      const ready = references(call)
        .filter(({ conditionReceiptId }) => conditionReceiptId)
        .map((asset) => ({
          ...uploadedItem(asset),
          status: 'ready',
          conditionReceiptId: asset.conditionReceiptId,
          mannequinAssetId: `pma_${asset.assetId}`,
          mannequinPreviewUrl: figurePreviewUrl(call.state.origin, figureOfDigest(asset.sha256)),
          ...mannequinCondition,
        }));
      return pageOf(ready, call.query, 20);
    },
  },
  {
    method: 'GET',
    path: `${prefix}/assets/uploads`,
    form: 'wrappable',
    handle: (call) => pageOf(references(call).map(uploadedItem), call.query, 20),
  },
  {
    method: 'DELETE',
    path: `${prefix}/assets/:id`,
    form: 'wrappable',
    handle(call) {
      // An unknown id is refused here, so deleting the same asset twice gives a refusal the second
      // time, not `deleted: false`.
      const { assetId } = findPoseAsset(call, call.params.id);
      return { assetId, deleted: poseState(call).assets.delete(assetId) };
    },
  },
  {
    method: 'GET',
    path: `${prefix}/assets/:id/access`,
    form: 'wrappable',
    handle: (call) => ({ url: findPoseAsset(call, call.params.id).url, expiresInSeconds: 300 }),
  },
  { method: 'POST', path: `${prefix}/depth/confirm`, form: 'wrappable', handle: () => ({ success: true }) },
  {
    method: 'GET',
    path: '/pose-figures/:figure',
    form: 'bare',
    open: true,
    async handle({ params: { figure = '' }, reply }) {
      // The name becomes part of a file path, so only names from the list of figures get as far as
      // `readFile`.
      if (!isFigure(figure)) throw new Refusal('noSuchRoute', 'no such figure');
      const picture = await readFile(figurePath(figure));
      reply.type('image/webp').header('cache-control', 'max-age=3600').send(picture);
      return alreadySent;
    },
  },
];
