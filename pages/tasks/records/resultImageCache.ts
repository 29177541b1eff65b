import { boundAccountScopeOfId, currentAccountScope, scopedStorageKey } from '../../base/accountScope';
import { keepRecentKeys } from '../../base/keepRecentKeys';
import { surroundings } from '../../base/surroundings';
import { isWritten } from '../../base/writeIfRoom';
import type { GenerationTask } from './GenerationTask';

/** What a window showed as a task's results, kept for as long as the window, under the record's or the service's id. */

/** Also the most that a record keeps. */
export const MAX_RESULT_IMAGES = 12;

/** A task is cached under two ids. One that has left the cache shows the images of its record. */
const MAX_CACHED = 600;

const CACHE_PREFIX = 'orvx.result.images.';
const cacheKey = (id: string): string => scopedStorageKey(CACHE_PREFIX + id);

export function cacheResultImages(
  id: string,
  images: readonly string[],
  owner = boundAccountScopeOfId(id),
): void {
  if (!id || images.length === 0 || !owner || owner !== currentAccountScope().accountScope) return;
  const text = JSON.stringify(images.slice(0, MAX_RESULT_IMAGES));
  isWritten(cacheKey(id), text, surroundings.windowStorage);
  keepRecentKeys(CACHE_PREFIX, scopedStorageKey(id), MAX_CACHED, surroundings.windowStorage);
}

export function loadCachedResultImages(id: string): string[] {
  try {
    const images: unknown = JSON.parse(surroundings.windowStorage.getItem(cacheKey(id)) ?? '[]');
    return Array.isArray(images) ? images.filter((image) => typeof image === 'string') : [];
  } catch {
    return [];
  }
}

/** Under the service's id stand the results of all records that share the task; each record has one of them. */
export function cachedResultImagesForTask({ id, taskId, resultIndex }: GenerationTask): string[] {
  const own = loadCachedResultImages(id);
  if (own.length > 0 || !taskId || taskId === id) return own;
  const shared = loadCachedResultImages(taskId);
  return resultIndex === undefined ? shared : shared.slice(resultIndex, resultIndex + 1);
}
