import type { GenerationTask } from '../tasks/records/GenerationTask';
import type { LocalAssetItem } from './localAssets';

/** A task's results, as assets. */
export function generatedAssetsFromTask(task: GenerationTask): LocalAssetItem[] {
  const { id, taskId, page = '', workspace, createdAt, updatedAt } = task;
  // The address of a saved file has no extension to tell a video by.
  const isVideo = page === 'video' || task.regenerateRequest?.payload.workspace === 'video';
  return (task.resultImages ?? []).map((url, index) => {
    const name = `${task.title || workspace || '生成资产'}-${index + 1}`;
    return {
      id: `${id}-${index}`,
      type: 'generated_result',
      name,
      originalFileName: name,
      kind: isVideo ? 'video' : assetKindFromUrl(url),
      source: 'generated',
      url,
      previewUrl: url,
      thumbnailUrl: url,
      mimeType: '',
      size: 0,
      createdAt: updatedAt || createdAt,
      updatedAt: updatedAt || createdAt,
      taskId: taskId || id,
      tags: [page, workspace].filter(Boolean),
      favorite: false,
      usageCount: 0,
      metadata: { sourcePage: page, workspace },
    };
  });
}

const kindsByEnding: [RegExp, string][] = [
  [/^blob:video|\.(?:mp4|webm|mov|m4v)(?:\?|$)/i, 'video'],
  [/\.(?:mp3|wav|aac|m4a)(?:\?|$)/i, 'audio'],
  [/\.(?:pdf|docx?|xlsx|txt)(?:\?|$)/i, 'document'],
];

export const assetKindFromUrl = (address: string): string =>
  kindsByEnding.find(([pattern]) => pattern.test(address))?.[1] ?? 'image';

/** The first list, then what the second adds to it. */
export function mergeAssetLists(
  first: readonly LocalAssetItem[],
  second: readonly LocalAssetItem[],
): LocalAssetItem[] {
  const merged = new Map<string, LocalAssetItem>();
  for (const item of [...first, ...second]) {
    const key = item.hash || item.url || item.id;
    if (!merged.has(key)) merged.set(key, item);
  }
  return [...merged.values()];
}
