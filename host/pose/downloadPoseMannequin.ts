/*
 * Gets a mannequin picture in two requests: the first asks the service for access to one id, the
 * second fetches the address it names. Before that address is used, the grant must repeat the
 * requested source and id, be within its lifetime and point into the expected storage folder. The
 * bytes are then checked for type, size, PNG signature and, for the transparent version, an alpha
 * channel.
 */
import {
  hasPngSignature,
  isMannequinCondition,
  isPoseId,
  MANNEQUIN_VERSION_TRANSPARENT,
  POSE_PHOTO_MAX_BYTES,
  pngColourType,
} from '../../contracts/pose/poseAssets';
import { hasLogin, parseWebAddress } from '../../contracts/values/addresses';
import { asPlainObject, type PlainRecord } from '../../contracts/values/records';
import { isStorageHost } from '../cloud/isStorageHost';
import { discardReply, fetchAccess, get, type PoseTransferContext, readBoundedBody } from './poseTransfer';

/**
 * Maps a source to its route and to the field that carries the id, both in the request and in the
 * grant. An unlisted source finds nothing and is refused.
 */
const SOURCES = new Map<unknown, { idField: string; route: string }>([
  ['custom', { idField: 'conditionReceiptId', route: 'receipts' }],
  ['template', { idField: 'templateId', route: 'templates' }],
]);

const MAX_ACCESS_LIFE_MS = 10 * 60_000;
/** How far the service's clocks may differ from each other. */
const TOLERANCE_MS = 60_000;

/** Fetches the PNG of a mannequin that the service authorises. The page names only an id. */
export async function downloadPoseMannequin(
  payload: unknown,
  context: PoseTransferContext,
): Promise<Uint8Array> {
  const request = asPlainObject(payload);
  const source = SOURCES.get(request.source);
  const id = source && request[source.idField];
  if (!source || !isPoseId(id) || !Number.isSafeInteger(context.actorId) || context.actorId < 1) {
    throw new Error('POSE_MANNEQUIN_ID_INVALID');
  }

  const path = `/client/pose/mannequin/${source.route}/${encodeURIComponent(id)}/access`;
  const { access, sentAt } = await fetchAccess(path, context, 'POSE_MANNEQUIN');
  const owner = request.source === 'custom' ? String(context.actorId) : 'templates';
  const url = parseWebAddress(access.url);
  const isForRequest = access.source === request.source && access[source.idField] === id;
  if (!isForRequest || !isValidAccess(access, sentAt) || !url || !isMannequinAddress(url, owner, context)) {
    throw new Error('POSE_MANNEQUIN_ACCESS_INVALID');
  }

  const reply = await get(url.href, context);
  const type = reply.headers.get('content-type')?.split(';')[0]?.trim().toLowerCase();
  if (type !== 'image/png') return discardReply(reply, 'POSE_MANNEQUIN_IMAGE_INVALID');
  const bytes = await readBoundedBody(reply, POSE_PHOTO_MAX_BYTES, 'POSE_MANNEQUIN');
  // The login may have changed while the body was arriving, so it is checked once more before the
  // bytes are handed out.
  context.assertCurrent();
  if (bytes.length < 24 || !hasPngSignature(bytes)) throw new Error('POSE_MANNEQUIN_IMAGE_INVALID');
  // The signature and header chunk of a PNG take 8 + 25 = 33 bytes, and colour type 6 is RGB with
  // alpha.
  const hasAlpha = bytes.length >= 33 && pngColourType(bytes) === 6;
  if (access.conditionVersion === MANNEQUIN_VERSION_TRANSPARENT && !hasAlpha) {
    throw new Error('POSE_MANNEQUIN_ALPHA_REQUIRED');
  }
  return bytes;
}

function isValidAccess(access: PlainRecord, sentAt: number): boolean {
  // This computer's clock may be wrong by minutes, so it counts only when the reply names no time.
  const [now, tolerance] = Number.isNaN(sentAt) ? [Date.now(), 0] : [sentAt, TOLERANCE_MS];
  // With a reply sent at 12:00, an expiry at 12:05 leaves five minutes. More than eleven left, or
  // a minute or more past, is refused. A missing or unreadable expiry gives NaN, which fails both
  // comparisons.
  const lifeMs = typeof access.expiresAt === 'string' ? Date.parse(access.expiresAt) - now : Number.NaN;
  return (
    isPoseId(access.assetId) &&
    isMannequinCondition(access) &&
    lifeMs > -tolerance &&
    lifeMs <= MAX_ACCESS_LIFE_MS + tolerance &&
    String(access.url).length <= 4096
  );
}

function isMannequinAddress(url: URL, owner: string, context: PoseTransferContext): boolean {
  const objectPath = new RegExp(`^/kivo/pose/${owner}/mannequin/(?:[0-9a-f]{64}-)?[0-9a-f]{32}\\.png$`);
  // `get` would show just the first of several versions, so all are collected and exactly one is
  // accepted.
  const versions = url.searchParams.getAll('versionId');
  return (
    url.protocol === 'https:' &&
    url.port === '' &&
    url.hash === '' &&
    !hasLogin(url) &&
    isStorageHost(url.hostname, context) &&
    objectPath.test(url.pathname.replace(/%2f/gi, '/')) &&
    versions.length === 1 &&
    versions[0] !== '' &&
    Boolean(url.searchParams.get('x-oss-signature') || url.searchParams.get('Signature'))
  );
}
