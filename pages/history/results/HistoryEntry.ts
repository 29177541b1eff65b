import type { BusinessMode } from '../../../contracts/values/businessMode';
import { recordText } from '../../../contracts/values/fieldText';
import { asPlainObject, type PlainRecord } from '../../../contracts/values/records';
import { parseServerTime } from '../../../contracts/values/stamps';
import { resultUrlsFromResponse } from '../../api/taskReply';
import { byNumber } from '../../tasks/records/byAge';
import type { GenerationTask } from '../../tasks/records/GenerationTask';
import { timesOf } from '../../tasks/records/taskTimes';
import { isCollage, isMadeAgain } from '../../tasks/replay/canReplayTask';
import { picturesOf } from '../../tasks/saving/taskPictures';
import { joinRecords, recordDate, withServiceFacts } from '../joinRecords';
import { type HistoryTableRow, localHistoryRow, serverHistoryRow } from './historyRows';

interface EntryContent {
  key: string;
  title: string;
  cells: HistoryTableRow;
  images: readonly string[];
  /** Videos and sounds have no redo. */
  offersRedo: boolean;
}
export type LocalEntry = EntryContent & {
  task: GenerationTask;
  record?: PlainRecord;
  /** The picture that it didn't give has been made since. */
  isMadeAgain: boolean;
};
export type ServerEntry = EntryContent & {
  task?: undefined;
  record: PlainRecord;
  /** When it was ordered, in milliseconds. */
  time: number;
};

/** One card: a local task, a record of the service, or both of the same request. */
export type HistoryEntry = LocalEntry | ServerEntry;

const isStillImage = (descriptor: unknown[]): boolean =>
  !/video|视频|数字人|动作迁移|音频|audio|motion/i.test(descriptor.join(' '));

const localEntries = new WeakMap<GenerationTask, LocalEntry>();

/** An unchanged task keeps its entry, so that its card is not rendered again. */
function localEntry(
  task: GenerationTask,
  service: ServerEntry | undefined,
  isMadeAgain: boolean,
): LocalEntry {
  const known = localEntries.get(task);
  if (known && known.record === service?.record && known.isMadeAgain === isMadeAgain) return known;
  const { page, workspace, selectedClientModel, regenerateRequest } = task;
  const record = service?.record;
  const cells = localHistoryRow(record ? withServiceFacts(task, record) : task, isMadeAgain);
  const own = picturesOf(task);
  const images = own.length > 0 ? own : (service?.images ?? []);
  const descriptor = [page, workspace, selectedClientModel, regenerateRequest?.payload.model];
  const entry = {
    key: `local-${task.id}`,
    title: cells.name,
    task,
    record,
    isMadeAgain,
    cells,
    images,
    offersRedo: isStillImage(descriptor),
  };
  localEntries.set(task, entry);
  return entry;
}

export function serverEntry(
  record: PlainRecord,
  position: number,
  businessMode: BusinessMode,
  operator: string,
): ServerEntry {
  const cells = serverHistoryRow(record, businessMode, operator);
  const { media_type, task_type, model, model_id, workspace } = record;
  // The position moves with every new task, and would bring dismissed cards back: it only stands in for a missing id.
  const key = `server-${recordText(record, ['task_id', 'taskId', 'id'], String(position))}`;
  const offersRedo = isStillImage([media_type, task_type, model, model_id, workspace, cells.name]);
  // The service names a task by the beginning of its prompt.
  const title =
    Number(cells.outputCount) > 1 ? `${cells.workspace} · ${cells.outputCount} 张` : cells.workspace;
  const images = resultUrlsFromResponse(record);
  return { key, title, record, cells, images, offersRedo, time: parseServerTime(recordDate(record)) };
}

const SAME_PRESS_MS = 1_000;

/** The oldest first, and the pictures of one request from the last to the first. */
function inOrder(a: GenerationTask, b: GenerationTask): number {
  const isOneRequest = a.taskId !== undefined && a.taskId === b.taskId;
  const later = timesOf(a).ordered - timesOf(b).ordered;
  return later || (isOneRequest ? byNumber(b.id, a.id) : byNumber(a.id, b.id));
}

/**
 * One entry for each request, the newest first. `readSince` is how far the service's list was read: older tasks wait, or
 * the next records would come above them while they are looked at.
 */
export function historyEntries(
  tasks: readonly GenerationTask[],
  serverEntries: readonly ServerEntry[],
  readSince = 0,
): HistoryEntry[] {
  const { joined, listed, others } = joinRecords(tasks, serverEntries);
  const own: { entry: HistoryEntry; time: number }[] = [];
  let last = { ordered: 0, time: 0 };
  for (const task of tasks.toSorted(inOrder)) {
    const record = listed.get(task);
    const ordered = timesOf(task).ordered || 0;
    // The service dates the pictures of a press as they are sent. Those that it doesn't list yet stay above them.
    const least = ordered - last.ordered < SAME_PRESS_MS ? last.time : 0;
    last = { ordered, time: record?.time || Math.max(least, ordered) };
    const entry = localEntry(task, joined.get(task), isMadeAgain(task, tasks));
    if (record || last.time >= readSince) own.push({ entry, time: last.time });
  }
  return [...own.reverse(), ...others.map((entry) => ({ entry, time: entry.time }))]
    .sort((a, b) => b.time - a.time)
    .map(({ entry }) => entry);
}

export function noRedoReason({ task }: HistoryEntry): string {
  if (!task) return '服务端历史卡缺少可核对的本地原请求参数，无法单张重做';
  if (isCollage(task, asPlainObject(task.regenerateRequest?.payload)))
    return '原请求是一张母图切成多张，缺少逐张独立参数';
  return task.regenerateRequest
    ? '原请求不可单张重做，或同源任务仍在处理中'
    : '旧卡缺少原请求参数，无法一键重做';
}
