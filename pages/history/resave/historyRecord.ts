import type { BusinessMode } from '../../../contracts/values/businessMode';
import { isNonBlankText, recordText } from '../../../contracts/values/fieldText';
import type { PageKey } from '../../../contracts/values/pages';
import type { PlainRecord } from '../../../contracts/values/records';
import type { AccountSession } from '../../api/AccountSession';
import {
  defaultOutputDir,
  initialOutputDir,
  joinPath,
  outputFolderRefusal,
  rememberedDefaultOutputRoot,
  rememberedOutputDirs,
} from '../../api/outputFolders';
import { loadGenerationTasks } from '../../tasks/records/generationTaskStore';

const TASK_ID_FIELDS = [
  'task_id',
  'taskId',
  'generation_task_id',
  'generationTaskId',
  'generation_id',
  'generationId',
  'client_task_id',
  'clientTaskId',
];

/**
 * A key or a label. It tells a collage, and a task's `workspace` doesn't: that can be the beginning of a prompt, and a
 * picture whose prompt mentions a 主图 is none.
 */
export const recordWorkspace = (record: PlainRecord): string =>
  recordText(record, ['workspace', 'workspace_name', 'workspaceName']);

/** A numeric `id` is a row number, not a task. */
export const historyRecordTaskId = (record: PlainRecord): string =>
  recordText(record, TASK_ID_FIELDS) ||
  (typeof record.id === 'string' ? record.id.trim().replace(/^\d+$/, '') : '');

/**
 * A main account's history also lists the requests of its sub-accounts, but the service answers queries only to the
 * account that made a request.
 */
export function isOwnRecord(record: PlainRecord, { actor_user_id }: AccountSession): boolean {
  const owner = recordText(record, ['actor_user_id', 'actorUserId']);
  return owner === '' || owner === String(actor_user_id);
}

/** Talking videos, voices and whole image sets are queried at addresses of their own. */
export const isQueriedElsewhere = ({ query_path, generationRoute }: PlainRecord): boolean =>
  !generationRoute && isNonBlankText(query_path) && !/^\/client\/generation(?:-v2)?\//.test(query_path);

/** The first match wins. */
const PAGE_KINDS: readonly (readonly [RegExp, PageKey])[] = [
  [/pose|换姿/i, 'pose_studio'],
  [/detail|详情/i, 'detail'],
  [/white|白底/i, 'white'],
  [/video|视频/i, 'video'],
  [/multi|多图/i, 'multi_image'],
  [/sku|^image$/i, 'sku_image'],
  [/buyer|买家秀/i, 'buyer_show'],
  [/clone|复刻|爆款/i, 'hot_clone'],
  [/poster|单图/i, 'poster'],
  [/batch|批量/i, 'batch'],
];

export const workspacePageKind = (workspace: string): PageKey =>
  PAGE_KINDS.find(([words]) => words.test(workspace))?.[1] ?? 'product';

/** The names along an absolute path, with `..` resolved; none for a relative one. */
function pathSegments(path: string): string[] {
  const segments: string[] = [];
  if (outputFolderRefusal(path)) return segments;
  for (const name of path.split(/[\\/]/)) {
    // Windows drops trailing blanks and dots, so ".. " leads upwards too.
    if (/^\.\.[. ]*$/.test(name)) segments.pop();
    else if (!/^[. ]*$/.test(name)) segments.push(name);
  }
  return segments;
}

/** The folder that the service names is used only inside a folder that this computer has chosen. */
export async function historyRecordOutputDir(
  record: PlainRecord,
  page: PageKey,
  businessMode: BusinessMode,
): Promise<string> {
  const wanted = pathSegments(recordText(record, ['output_dir', 'outputDir']));
  const defaultRoot = rememberedDefaultOutputRoot() || (await orvanta.getDefaultOutputRoot().catch(() => ''));
  const roots = [
    defaultRoot,
    ...rememberedOutputDirs(),
    ...loadGenerationTasks().map((task) => task.outputDir ?? ''),
  ];
  const fold = (name = '') => (orvanta.platform === 'win32' ? name.toLowerCase() : name);
  for (const root of roots) {
    const segments = pathSegments(root);
    const isInside =
      segments.length > 0 && segments.every((name, index) => fold(name) === fold(wanted[index]));
    if (isInside) return joinPath(root, ...wanted.slice(segments.length));
  }
  return initialOutputDir(page, businessMode) || defaultOutputDir(page, businessMode, defaultRoot);
}
