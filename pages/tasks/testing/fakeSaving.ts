import { vi } from 'vitest';
import type {
  SaveGeneratedImagesRequest,
  SaveGeneratedImagesResult,
} from '../../../contracts/bridge/resultChannels';

/** A host that saves all results except refused ones, and none in a refused folder. `members` extend its bridge. */
export function fakeSaving(members: Record<string, unknown> = {}) {
  const requests: SaveGeneratedImagesRequest[] = [];
  const saved: string[] = [];
  let refused: readonly string[] = [];
  async function saveGeneratedImages(
    request: SaveGeneratedImagesRequest,
  ): Promise<SaveGeneratedImagesResult> {
    requests.push(request);
    const hasFolder = !refused.includes(request.outputDir ?? '');
    const reason = hasFolder ? '本地文件写入失败' : '无法创建保存目录';
    const results = request.images.map((image, index) => {
      const ok = hasFolder && !refused.includes(image);
      const path = ok ? `${request.outputDir ?? ''}/${requests.length}-${index + 1}.png` : '';
      if (ok) saved.push(path);
      return { index, ok, path, error: ok ? '' : `第 ${index + 1} 个结果：${reason}` };
    });
    const failures = results.flatMap(({ error }) => error || []);
    const savedPaths = results.map(({ path }) => path);
    const savedCount = results.length - failures.length;
    return { savedPaths, results, failures, savedCount, expectedCount: results.length };
  }
  const fileUrls = async (paths: string[]) => paths.map((path) => `orvx-local:/${path}`);
  const localPreviewExists = async (asset: string) => !refused.includes(asset);
  vi.stubGlobal('orvanta', {
    saveGeneratedImages,
    fileUrls,
    localPreviewExists,
    removeTiles: async () => {},
    ...members,
  });
  return {
    /** What the host was asked to save. */
    requests,
    /** The files that exist now. */
    saved,
    refuse: (...assets: string[]) => {
      refused = assets;
    },
  };
}
