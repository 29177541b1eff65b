/*
 * Reads pose tasks from the account history and keeps the paging position across two sources in
 * one text cursor. A cursor is parsed before a page is fetched and formatted again afterwards; the
 * account page supplies the next offset and whether more remains. Items from both sources can then
 * be merged into one list, where the task id identifies duplicates.
 */
import { UserRefusal } from '../errors/customerMessage';
import { isNonBlankText } from '../values/fieldText';
import { asPlainObject } from '../values/records';
import { isPoseChangeMode, type PoseHistoryItem } from './PoseTask';
import { optionalPointsString, poseTaskStatus, requirePoseReceiptObject } from './poseReceipts';
import { DIRECT_POSE_MODEL } from './poseRequests';

/** Position in the two sources of the pose history: the account history and the pose task list. */
export interface PoseHistoryCursor {
  /**
   * Counts raw history entries, not pose tasks; a cursor with a negative or fractional value is
   * refused.
   */
  genericOffset: number;
  genericDone: boolean;
  /**
   * The task list's own cursor, passed through unread.
   */
  legacyCursor: string;
  legacyDone: boolean;
}

const CURSOR_PREFIX = 'posehist:';

const isOffset = (value: unknown): value is number => Number.isSafeInteger(value) && (value as number) >= 0;

/**
 * Text without the prefix is taken as a bare task-list cursor, and the account history then starts
 * at 0.
 */
export function parsePoseHistoryCursor(text: string): PoseHistoryCursor {
  if (!text.startsWith(CURSOR_PREFIX)) {
    return { genericOffset: 0, genericDone: false, legacyCursor: text, legacyDone: false };
  }
  try {
    // Both decoding and parsing throw on damaged text, hence the shared try block.
    const json = decodeURIComponent(text.slice(CURSOR_PREFIX.length));
    const { genericOffset, genericDone, legacyCursor, legacyDone } = asPlainObject(JSON.parse(json));
    const hasFlags = typeof genericDone === 'boolean' && typeof legacyDone === 'boolean';
    if (isOffset(genericOffset) && typeof legacyCursor === 'string' && hasFlags) {
      return { genericOffset, genericDone, legacyCursor, legacyDone };
    }
  } catch {
    // Refused below, like a cursor with wrong fields.
  }
  throw new UserRefusal('姿势历史游标无效');
}

/**
 * The finished cursor is empty, and parsing that gives the starting position again, so callers
 * must stop at an empty cursor instead of passing it back.
 */
export const formatPoseHistoryCursor = (cursor: PoseHistoryCursor): string =>
  cursor.genericDone && cursor.legacyDone ? '' : CURSOR_PREFIX + encodeURIComponent(JSON.stringify(cursor));

/**
 * Returns one item or none, for use with flatMap. Entries of other kinds are skipped, but an entry
 * that is not an object, or has malformed points, refuses the whole page. The status is read as if
 * a result existed, because a history entry shows no result address and a completed task would
 * otherwise need reconciling.
 */
function historyItem(value: unknown): PoseHistoryItem[] {
  const item = requirePoseReceiptObject(value);
  const { client_request_id: clientRequestId, pose_mode: mode, created_at: createdAt } = item;
  const mainTaskId = item.task_id ?? item.taskId;
  if (item.task_kind !== 'pose' || !isNonBlankText(mainTaskId)) return [];
  if (typeof clientRequestId !== 'string' || !clientRequestId.startsWith('pose:')) return [];
  const isV2 = item.model_id === DIRECT_POSE_MODEL;
  // The direct model needs a v2_ task id and a known mode. Other models may lack the mode and are
  // then listed as image.
  if (isV2 && !(mainTaskId.startsWith('v2_') && isPoseChangeMode(mode))) return [];
  return [
    {
      mainTaskId,
      mode: isPoseChangeMode(mode) ? mode : 'image',
      clientRequestId,
      status: poseTaskStatus(item.status, true),
      count: 1,
      chargedPoints: optionalPointsString(item.charged_points ?? item.chargedPoints),
      createdAt: typeof createdAt === 'string' ? createdAt : '',
      ...(isV2 && { queryRoute: 'v2' }),
    },
  ];
}

/** The pose-change tasks on one page of the account history. */
export function poseHistoryFromAccountHistory(reply: unknown, offset: number) {
  const { items, total } = requirePoseReceiptObject(reply);
  if (!Array.isArray(items) || !isOffset(total) || !isOffset(offset)) {
    throw new UserRefusal('姿势历史回执无效');
  }
  // Advances by all entries, skipped ones included: offset 20 with 10 entries, 3 of them poses,
  // gives 30. Counting just the poses would read entries twice.
  const nextOffset = offset + items.length;
  return { items: items.flatMap(historyItem), nextOffset, hasMore: nextOffset < total };
}

/** One item per task, with the content of its last mention, newest first. */
export const mergePoseHistory = (items: readonly PoseHistoryItem[]): PoseHistoryItem[] =>
  [...new Map(items.map((item) => [item.mainTaskId, item])).values()].sort((a, b) =>
    (b.createdAt ?? '').localeCompare(a.createdAt ?? ''),
  );
