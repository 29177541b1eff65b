import { UserRefusal } from '../../../contracts/errors/customerMessage';
import { importIntoAssetLibrary, type LocalAssetItem } from '../../library/localAssets';
import { isImageFile } from '../isImageFile';
import { OUTFIT_LIMIT } from './allocateOutfitPairs';
import type { MaterialKind } from './OutfitState';

/** Copies the files into the library one by one, and stops at the first that fails. */
export async function importOutfitFiles(
  kind: MaterialKind,
  files: readonly File[],
  assertCurrent: () => void,
): Promise<LocalAssetItem[]> {
  if (files.length === 0 || files.length > OUTFIT_LIMIT) throw new UserRefusal('请选择 1–100 张图片');
  if (!files.every(isImageFile)) throw new UserRefusal('请选择有效的图片文件');
  const assets: LocalAssetItem[] = [];
  for (const file of files) {
    const bytes = new Uint8Array(await file.arrayBuffer());
    assertCurrent();
    const { ok, items, errors } = await importIntoAssetLibrary({
      type: kind === 'garment' ? 'image_product' : 'image_model',
      files: [{ name: file.name, mimeType: file.type, bytes }],
    });
    if (!ok || items.length !== 1) throw new UserRefusal(errors.join('；') || '素材无法存入本地资产库');
    assets.push(...items);
  }
  return assets;
}
