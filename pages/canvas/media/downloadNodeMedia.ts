import { UserRefusal } from '../../../contracts/errors/customerMessage';
import { failureMessage } from '../../../contracts/errors/failureMessage';
import { selectFolder } from '../../api/selectFolder';
import type { LocalAssetItem } from '../../library/localAssets';
import { needsOtherFolder } from '../../tasks/saving/saveResults';
import type { MediaContext } from './nodeMedia';

export interface DownloadOutcome {
  failedAssetIds: string[];
  canceled: boolean;
  /** Empty when every file was saved. */
  message: string;
}

/**
 * Saves each asset once into the output folder, or into another one that the user names when it takes no files. One
 * failure, also of `checkAsset`, does not stop the others.
 */
export async function downloadNodeMedia(
  assets: readonly LocalAssetItem[],
  context: MediaContext & { outputDir: string },
  checkAsset: (asset: LocalAssetItem) => unknown = () => {},
): Promise<DownloadOutcome> {
  const failedAssetIds: string[] = [];
  const failures: string[] = [];
  const canceled = { failedAssetIds, canceled: true, message: '下载已取消' };
  let { outputDir } = context;
  let hasAsked = false;
  const save = (asset: LocalAssetItem) =>
    saveFile(asset, outputDir, checkAsset).catch((error) => failureMessage(error, '保存失败'));
  for (const asset of new Map(assets.map((item) => [item.id, item])).values()) {
    if (!context.isCurrent()) return canceled;
    let failure = await save(asset);
    if (failure && needsOtherFolder(failure) && !hasAsked && context.isCurrent()) {
      hasAsked = true;
      const chosen = await selectFolder(outputDir);
      if (chosen && context.isCurrent()) {
        outputDir = chosen;
        failure = await save(asset);
      }
    }
    if (!context.isCurrent()) return canceled;
    if (!failure) continue;
    failedAssetIds.push(asset.id);
    failures.push(`${asset.name || '资产'}：${failure.text}`);
  }
  return { failedAssetIds, canceled: false, message: failures.join('；') };
}

async function saveFile(
  asset: LocalAssetItem,
  outputDir: string,
  check: (asset: LocalAssetItem) => unknown,
): Promise<undefined> {
  if (!globalThis.orvanta) throw new UserRefusal('本地保存模块不可用，请重启软件后重试');
  const address = asset.url || asset.previewUrl;
  if (!address) throw new UserRefusal('资产缺少可保存的媒体地址');
  check(asset);
  const { savedCount, savedPaths, results, failures } = await orvanta.saveGeneratedImages({
    images: [address],
    outputDir,
    baseName: asset.name || '画布资产',
  });
  if (savedCount === 1 && savedPaths[0] && results[0]?.ok && failures.length === 0) return;
  throw new Error(failures[0] || results[0]?.error || '文件未保存成功');
}
