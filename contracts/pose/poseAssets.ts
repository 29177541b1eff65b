/** Records and limits of the service's pose library and of an account's own poses. */

export const isPoseId = (value: unknown): value is string =>
  typeof value === 'string' && /^[A-Za-z0-9_-]{1,80}$/.test(value);

export const MANNEQUIN_VERSION_OPAQUE = 'pose-mannequin-condition-v1';
/** Has an alpha channel. The pose-change service can't generate with it. */
export const MANNEQUIN_VERSION_TRANSPARENT = 'pose-mannequin-condition-v2-transparent';

export interface MannequinCondition {
  conditionKind: 'mannequin';
  conditionVersion: typeof MANNEQUIN_VERSION_OPAQUE | typeof MANNEQUIN_VERSION_TRANSPARENT;
}

export function isMannequinCondition(value: {
  conditionKind?: unknown;
  conditionVersion?: unknown;
}): boolean {
  const { conditionKind: kind, conditionVersion: version } = value;
  return (
    kind === 'mannequin' &&
    (version === MANNEQUIN_VERSION_OPAQUE || version === MANNEQUIN_VERSION_TRANSPARENT)
  );
}

export const POSE_PHOTO_TYPES: readonly string[] = ['image/jpeg', 'image/png', 'image/avif'];
export const POSE_PHOTO_MAX_BYTES = 20 * 1024 * 1024;

export const isPosePhotoSize = (size: number): boolean =>
  Number.isInteger(size) && size >= 1 && size <= POSE_PHOTO_MAX_BYTES;

export type PoseAssetKind = 'customer' | 'reference' | 'depth';

export const poseAssetTypes = (kind: PoseAssetKind): readonly string[] =>
  kind === 'depth' ? ['image/png'] : POSE_PHOTO_TYPES;

export const hasPngSignature = (bytes: Uint8Array): boolean =>
  [137, 80, 78, 71, 13, 10, 26, 10].every((byte, index) => bytes[index] === byte);

/** Byte 25 of a PNG file is its colour type: 2 RGB, 4 grey with alpha, 6 RGB with alpha. */
export const pngColourType = (bytes: Uint8Array): number | undefined => bytes[25];

export interface PoseUploadReceipt {
  assetId: string;
  kind: PoseAssetKind;
  size: number;
}

export interface PoseTemplate extends MannequinCondition {
  templateId: string;
  name: string;
  family: string;
  view: 'front' | 'left' | 'right' | 'back';
  subject: 'woman' | 'man' | 'child';
  thumbUrl?: string;
  effectPreviewUrl?: string;
  mannequinPreviewUrl: string;
  mannequinAssetId: string;
  mannequinStatus: string;
  enabled?: boolean;
}

/** An uploaded pose photo; `ready` once its mannequin has been confirmed. */
export interface PoseAsset extends Partial<MannequinCondition> {
  status: 'uploaded' | 'ready';
  referenceAssetId: string;
  referencePreviewUrl?: string;
  conditionReceiptId?: string;
  mannequinAssetId?: string;
  mannequinPreviewUrl?: string;
}

/** As the service sent it: readers check `items` and each item themselves. */
export interface PoseListPage<Item> {
  items: Item[];
  nextCursor?: string | null;
}
