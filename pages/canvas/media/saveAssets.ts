import type { LocalAssetItem } from '../../library/localAssets';
import { canvasErrorMessage } from '../document/canvasProtocol';
import { downloadNodeMedia } from './downloadNodeMedia';
import { checkPublicMedia, type MediaContext, saveNodeMediaToLibrary } from './nodeMedia';

/** Saves the media of cards into the output folder or the library, one after the other, and answers the notice to show. */
export async function saveAssets(
  assets: readonly LocalAssetItem[],
  mode: 'download' | 'library',
  context: MediaContext & { outputDir: string },
): Promise<string> {
  if (mode === 'download') {
    const { message } = await downloadNodeMedia(assets, context, checkPublicMedia);
    return message || `已保存 ${assets.length} 项到本地输出目录`;
  }
  const failures: string[] = [];
  for (const asset of assets) {
    await saveNodeMediaToLibrary(asset, context).catch((error) =>
      failures.push(`${asset.name}：${canvasErrorMessage(error, '保存失败')}`),
    );
  }
  const saved = assets.length - failures.length;
  return failures.length > 0 ? `已保存 ${saved} 项；${failures.join('；')}` : `已存入资产库，共 ${saved} 项`;
}
