import { UserRefusal } from '../../contracts/errors/customerMessage';
import { assertReadable } from '../api/uploads/assertReadable';
import { importIntoAssetLibrary, type LocalAssetItem } from '../library/localAssets';

const ASSET_TYPES = {
  model: 'image_model',
  face: 'image_model',
  garment: 'image_product',
  background: 'image_scene',
  extra: 'image_reference',
} as const;

/** A material's name without its image extension. Other dots belong to the name, as in "A1.5". */
export const materialTitle = (name: string): string =>
  name.replace(/(?<=.)\.(?:png|jpe?g|webp|bmp|avif)$/i, '');

export function assertImageFiles(files: readonly File[]): void {
  const isImage = ({ size, type, name }: File) =>
    size > 0 && (type.startsWith('image/') || /\.(?:png|jpe?g|webp|bmp)$/i.test(name));
  if (!files.every(isImage)) throw new UserRefusal('请选择有效的图片文件');
}

/** Copies a material into the local asset library. `failure` is thrown when the library gives no reason. */
export async function importImageFile(
  kind: keyof typeof ASSET_TYPES,
  file: File,
  failure: string,
  assertCurrent: () => void,
): Promise<LocalAssetItem> {
  await assertReadable(file);
  const { name, type: mimeType, lastModified } = file;
  const files = [{ name, mimeType, lastModified, bytes: new Uint8Array(await file.arrayBuffer()) }];
  assertCurrent();
  const { ok, items, errors } = await importIntoAssetLibrary({ type: ASSET_TYPES[kind], files });
  const [asset] = items;
  if (!ok || !asset || items.length > 1) throw new UserRefusal(errors.join('；') || failure);
  return asset;
}
