import type { BusinessMode } from '../../../contracts/values/businessMode';
import { recordText } from '../../../contracts/values/fieldText';
import { asPlainObject, type PlainRecord } from '../../../contracts/values/records';
import { resultUrlsFromResponse } from '../../api/taskReply';
import type { GenerationTask } from '../../tasks/records/GenerationTask';
import { cachedResultImagesForTask } from '../../tasks/records/resultImageCache';
import { canReplayTask, isCollage } from '../../tasks/replay/canReplayTask';
import { historyRecordTaskId } from '../resave/historyRecord';
import { type HistoryTableRow, localHistoryRow, serverHistoryRow } from './historyRows';

/** One card: a local task, or a record of the service. A task that is both has two cards. */
export type HistoryEntry = {
  key: string;
  cells: HistoryTableRow;
  images: readonly string[];
  /** Videos and sounds have no redo. */
  offersRedo: boolean;
} & ({ task: GenerationTask; record?: undefined } | { task?: undefined; record: PlainRecord });

const imageLists = (task: GenerationTask): string[][] =>
  [cachedResultImagesForTask(task), task.resultImages ?? [], task.generationOriginalResultImages ?? []].map(
    (images) => images.filter(Boolean),
  );

const isStillImage = (descriptor: unknown[]): boolean =>
  !/video|视频|数字人|动作迁移|音频|audio|motion/i.test(descriptor.join(' '));

const localEntries = new WeakMap<GenerationTask, HistoryEntry>();

/** An unchanged task keeps its entry, so that its card is not rendered again. */
export function localEntry(task: GenerationTask): HistoryEntry {
  const known = localEntries.get(task);
  if (known) return known;
  const { page, workspace, selectedClientModel, regenerateRequest, details } = task;
  const cells = localHistoryRow(task);
  const images = imageLists(task).reduce((longest, list) => (list.length > longest.length ? list : longest));
  const descriptor = [
    page,
    workspace,
    selectedClientModel,
    regenerateRequest?.payload.model,
    details?.任务类型,
    cells.name,
  ];
  const entry = { key: `local-${task.id}`, task, cells, images, offersRedo: isStillImage(descriptor) };
  localEntries.set(task, entry);
  return entry;
}

export function serverEntry(
  record: PlainRecord,
  position: number,
  businessMode: BusinessMode,
  operator: string,
): HistoryEntry {
  const cells = serverHistoryRow(record, businessMode, operator);
  const { media_type, task_type, model, model_id, workspace } = record;
  // The position moves with every new task, and would bring dismissed cards back: it only stands in for a missing id.
  const key = `server-${recordText(record, ['task_id', 'taskId', 'id'], String(position))}`;
  const offersRedo = isStillImage([media_type, task_type, model, model_id, workspace, cells.name]);
  return { key, record, cells, images: resultUrlsFromResponse(record), offersRedo };
}

/** The task whose stored request makes this image anew. `tasks` are those of the page's business mode. */
export function replaySourceForImage(
  { task, record }: HistoryEntry,
  image: string,
  tasks: readonly GenerationTask[],
): GenerationTask | undefined {
  const taskId = record && historyRecordTaskId(record);
  const holdsImage = (child: GenerationTask) =>
    child.generationBatchId === task?.id && child.id !== task?.id && imageLists(child).flat().includes(image);
  const candidates = task
    ? [...tasks.filter(holdsImage), task]
    : tasks.filter((own) => taskId && own.taskId === taskId);
  return candidates.find((candidate) => canReplayTask(candidate, tasks));
}

export function noRedoReason({ task }: HistoryEntry): string {
  if (!task) return '服务端历史卡缺少可核对的本地原请求参数，无法单张重做';
  if (isCollage(task, asPlainObject(task.regenerateRequest?.payload)))
    return '原请求是一张母图切成多张，缺少逐张独立参数';
  return task.regenerateRequest
    ? '原请求不可单张重做，或同源任务仍在处理中'
    : '旧卡缺少原请求参数，无法一键重做';
}
