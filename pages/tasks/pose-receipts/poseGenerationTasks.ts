import type { BusinessMode } from '../../../contracts/values/businessMode';
import { currentAccountScope } from '../../base/accountScope';
import { pageWide } from '../../base/surroundings';
import { batchIdOf, type GenerationTask, isSamePoseTaskIdentity } from '../records/GenerationTask';
import { announceTaskChange } from '../records/generationTaskStore';
import { timesOf } from '../records/taskTimes';
import { isUnsentLegacyTask, loadLegacyPending } from './legacyJournal';
import {
  findPoseTerminalReceipt,
  listPoseReceiptOriginalTasks,
  overlayPoseTerminalReceipt,
} from './poseTerminalReceipts';

const queued = pageWide(() => new Set<string>());

/** While `send` runs, the unsent ones of these records read as being submitted, not as waiting for the user. */
export async function whileQueued(
  records: readonly GenerationTask[],
  send: () => Promise<void>,
): Promise<void> {
  const ids = queued();
  for (const { id } of records) ids.add(id);
  announceTaskChange();
  try {
    await send();
  } finally {
    for (const { id } of records) ids.delete(id);
    announceTaskChange();
  }
}

/** The page that owns the journal reports when it can't be read. */
function journalRecords(businessMode: BusinessMode): GenerationTask[] {
  try {
    return loadLegacyPending(businessMode, currentAccountScope(), 'pose_generation');
  } catch {
    return [];
  }
}

/** The page's stored records, overruled and completed by its journal and receipts. */
export function poseGenerationTasks(stored: readonly GenerationTask[], businessMode: BusinessMode) {
  const byId = new Map(stored.map((task) => [task.id, task]));
  let conflicts = 0;
  for (const record of journalRecords(businessMode)) {
    if (!isSamePoseTaskIdentity(byId.get(record.id) ?? record, record)) conflicts += 1;
    const isQueued = queued().has(record.id) && isUnsentLegacyTask(record);
    byId.set(record.id, overlayPoseTerminalReceipt(isQueued ? { ...record, status: '提交中' } : record));
  }
  for (const task of listPoseReceiptOriginalTasks(currentAccountScope().accountScope, businessMode)) {
    const present = byId.get(task.id);
    // A copy that is merely behind, such as one without the task id yet, is no conflict.
    if (present && !findPoseTerminalReceipt(present) && !isSamePoseTaskIdentity(present, task))
      conflicts += 1;
    else byId.set(task.id, task);
  }
  return { tasks: [...byId.values()], conflicts };
}

/** The whole task list, last changed first, with the poses that it had no room for. */
export function withAllPoses(stored: readonly GenerationTask[]): GenerationTask[] {
  const { tasks } = poseGenerationTasks(poseGenerationTasks(stored, 'domestic').tasks, 'crossBorder');
  return tasks.sort((a, b) => timesOf(b).updated - timesOf(a).updated);
}

const poseJobIndex = ({ details }: GenerationTask): number =>
  Number(/:(\d+)$/.exec(details?.poseGenerationJobId ?? '')?.[1] ?? Number.MAX_SAFE_INTEGER);

/** The newest batch first, and the cards of a batch in the order of its poses. */
export function sortPoseGenerationTasks(tasks: GenerationTask[]): GenerationTask[] {
  const starts = new Map<string, number>();
  for (const task of tasks)
    starts.set(
      batchIdOf(task),
      Math.min(starts.get(batchIdOf(task)) ?? Infinity, Date.parse(task.createdAt ?? '') || 0),
    );
  const startOf = (task: GenerationTask) => starts.get(batchIdOf(task)) ?? 0;
  return tasks.sort(
    (a, b) =>
      startOf(b) - startOf(a) ||
      batchIdOf(b).localeCompare(batchIdOf(a)) ||
      poseJobIndex(a) - poseJobIndex(b) ||
      a.id.localeCompare(b.id),
  );
}
