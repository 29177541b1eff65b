import { surroundings } from '../../base/surroundings';
import { referenceToken } from './referenceTokens';

/** A picture that a prompt can name. */
export interface ComposerImageRef {
  id: string;
  /** The picked picture; missing on references that the page hands in. */
  file?: File;
  /** The picture to show; may be empty. */
  url: string;
  fileName: string;
  /** One of `REFERENCE_ROLES`, kept from the moment the picture is added. */
  role: string;
  /** What the user calls it, such as "商品图1". */
  label: string;
  /** How the prompt names it, such as "[参考图:商品图1]". */
  insertedToken: string;
  asset_id?: string;
  image_id?: string;
}

/** What a picture is for, and how its label begins. */
export const REFERENCE_ROLES: Readonly<Record<string, string>> = {
  product: '商品图',
  model: '模特图',
  style: '风格参考',
  scene: '场景参考',
  composition: '构图参考',
  detail: '细节参考',
  reference: '参考图',
};

export const MAX_REFERENCE_IMAGES = 9;

export const DEFAULT_REFERENCE_IMAGE_TYPES = ['image/jpeg', 'image/png', 'image/webp'] as const;

export const referenceRolePrefix = (role: string): string =>
  Object.hasOwn(REFERENCE_ROLES, role) ? (REFERENCE_ROLES[role] ?? '') : '参考图';

/** A newly picked picture. It is labelled when it is added to a list. */
export function pickedReferenceImage(file: File, role: string): ComposerImageRef {
  return {
    id: `${surroundings.now()}-${surroundings.randomUuid().slice(0, 8)}`,
    file,
    url: URL.createObjectURL(file),
    fileName: file.name,
    role,
    label: '',
    insertedToken: '',
  };
}

/** Numbers the pictures of each role in list order. */
export function relabelReferenceImages(images: readonly ComposerImageRef[]): ComposerImageRef[] {
  const counts = new Map<string, number>();
  return images.map((image) => {
    const count = (counts.get(image.role) ?? 0) + 1;
    counts.set(image.role, count);
    const label = `${referenceRolePrefix(image.role)}${count}`;
    return { ...image, label, insertedToken: referenceToken(label) };
  });
}

/** A page's own reference with everything that chips and menus need. Its label stays as the page gave it. */
export function completeExternalReference(given: Partial<ComposerImageRef>, index: number): ComposerImageRef {
  const label =
    given.label ||
    given.insertedToken?.replace(/^\[参考图:/, '').replace(/\]$/, '') ||
    given.fileName ||
    `参考图${index + 1}`;
  const serviceId = given.asset_id || given.image_id || label;
  return {
    id: given.id || `external-${serviceId}-${index}`,
    url: given.url ?? '',
    fileName: given.fileName || label,
    role: given.role || 'reference',
    label,
    insertedToken: given.insertedToken || referenceToken(label),
    ...(given.asset_id && { asset_id: given.asset_id }),
    ...(given.image_id && { image_id: given.image_id }),
  };
}
