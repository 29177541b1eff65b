/*
 * Finds the media to show in a tool's result, preferring detailed references or items and falling
 * back to bare result addresses.
 */
import { recordsIn } from '../../../contracts/values/records';
import { type AgentAssetRef, isHttpsText, normalizeAgentAssets } from './agentAssets';
import type { AgentToolCall } from './reduceTurnEvent';

/** A medium without an id can be shown but not reused. */
export function toolResultMedia({ name, result = {} }: AgentToolCall): Omit<AgentAssetRef, 'role'>[] {
  const { references, items, result_urls: urls, asset_ids: ids, media_type: mediaType } = result;
  // A references list is used even when empty; items count only if there is no such list.
  const candidates = recordsIn(Array.isArray(references) ? references : items).filter(
    ({ asset_id, url }) => typeof asset_id === 'string' && typeof url === 'string',
  );
  if (candidates.length > 0) return normalizeAgentAssets(candidates);
  const kind =
    mediaType === 'video' || name === 'video_generate' || name === 'video_trim' ? 'video' : 'image';
  return (Array.isArray(urls) ? urls : []).flatMap((url, index) => {
    // Ids pair with addresses by position. Skipped addresses keep their number, so a bad second
    // one leaves names 1 and 3.
    const id = Array.isArray(ids) && typeof ids[index] === 'string' ? ids[index] : '';
    return isHttpsText(url) ? { id, name: `生成结果 ${index + 1}`, kind, url } : [];
  });
}
