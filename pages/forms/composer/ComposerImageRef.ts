import { surroundings } from '../../base/surroundings';
import { referenceToken } from './referenceTokens';

/** A picture that a prompt can name. */
export interface ComposerImageRef {
  id: string;
  /** The picked picture; those of an image set are with the service. */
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

export const REFERENCE_IMAGE_TYPES: readonly string[] = ['image/jpeg', 'image/png', 'image/webp'];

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
