/*
 * Lists the poses of one source in a common shape for display and for the pose pool, and cleans
 * pose texts before they are shown. System templates keep their own names, while custom poses are
 * numbered by their place in the list.
 */
import { safeUserMessage } from '../../../contracts/errors/safeUserMessage';
import type { ApiClient } from '../../api/ApiClient';
import { listMyMannequinPoses, listPoseLibraryTemplates } from '../library/poseLibrary';
import type { PosePoolEntry } from './assignPoses';

export type PoseSourceKind = 'system' | 'custom';

export interface PoseLibraryEntry {
  /**
   * Has the same form as the result of `poseKey` for `pose`, so the two can be compared.
   */
  key: string;
  pose: PosePoolEntry;
  previewUrl: string;
  family?: string;
}

export async function listPoseLibraryEntries(
  api: ApiClient,
  source: PoseSourceKind,
  isCurrent: () => boolean,
): Promise<PoseLibraryEntry[]> {
  if (source === 'custom') {
    // The number comes from the position, so a custom pose may be named differently when the list
    // changes; its asset id identifies it.
    return (await listMyMannequinPoses(api, isCurrent)).map(
      ({ assetId, previewUrl, displayPreviewUrl }, index) => ({
        key: `custom:${assetId}`,
        pose: { source, assetId, name: `自定义姿势 ${index + 1}` },
        previewUrl: displayPreviewUrl || previewUrl,
      }),
    );
  }
  return (await listPoseLibraryTemplates(api, isCurrent)).map(
    ({ templateId, name, family, effectPreviewUrl, mannequinPreviewUrl }) => ({
      key: `system:${templateId}`,
      pose: { source, templateId, name },
      previewUrl: effectPreviewUrl || mannequinPreviewUrl,
      family,
    }),
  );
}

/** A pose name or notice without identifiers and without the word for mannequins. */
export function sanitizePoseText(text: string, fallback = '姿势暂时无法显示'): string {
  const safe = safeUserMessage(text, fallback);
  // Matches spellings such as `asset_id` and `asset-id`, and UUIDs: 8 hex digits, a hyphen and 27
  // more characters. One match replaces the whole text.
  if (/\b(?:asset|reference|template|request)[_-]?id\b|[\da-f]{8}-[\da-f-]{27,}/i.test(safe)) return fallback;
  const plain = safe
    .replace(/(?:(?:透明背景\s*)?3D\s*)?人偶(?:姿势)?|3D\s*姿势/gi, '姿势')
    .replace(/3D/gi, '');
  // The replacement above can leave the word twice, as 人偶 姿势 becomes 姿势 姿势, which is merged here.
  // A text of just 3D ends up empty and gives the fallback.
  return plain.replace(/姿势\s*姿势/g, '姿势').trim() || fallback;
}
