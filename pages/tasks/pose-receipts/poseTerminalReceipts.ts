import { UserRefusal } from '../../../contracts/errors/customerMessage';
import type { BusinessMode } from '../../../contracts/values/businessMode';
import { createLimiter } from '../../../contracts/values/createLimiter';
import { isoNow } from '../../base/isoNow';
import { pageWide } from '../../base/surroundings';
import type { GenerationTask } from '../records/GenerationTask';
import { announceTaskChange, loadGenerationTasks } from '../records/generationTaskStore';
import { RESULT_LOST } from '../records/requestStage';
import { isFresh } from '../records/taskRetention';
import {
  isValidPoseReceipt,
  POSE_PHASE_STATUSES,
  type PoseTerminalReceipt,
  poseTerminalReceiptKey,
} from './PoseTerminalReceipt';
import { poseTerminalDb } from './poseTerminalDb';

/**
 * What this page has seen of a saved file: all of it, only its preview, or that it is gone. `unconfirmed` marks a save
 * that no longer runs and whose outcome is not known. Never stored.
 */
export type SavedFileState = 'verified' | 'preview' | 'missing' | 'unconfirmed' | 'unknown';

interface MirrorEntry {
  receipt: PoseTerminalReceipt;
  file: SavedFileState;
  /** When this page has written the receipt. The task that it carries dates from before. */
  writtenAt?: string;
  /** Cached, so that an unchanged task keeps its identity and its card doesn't render again. */
  overlays: WeakMap<GenerationTask, GenerationTask>;
}

const mirror = pageWide(() => new Map<string, MirrorEntry>());
const announcement = pageWide(() => ({ isQueued: false }));
/** A page may write the receipt of a picture that the runner it has stopped is still saving. */
const writeInTurn = pageWide(() => createLimiter(1));

const remember = (receipt: PoseTerminalReceipt, file: SavedFileState = 'unknown', writtenAt?: string) =>
  mirror().set(receipt.key, { receipt, file, writtenAt, overlays: new WeakMap() });

const fileStateOf = (receipt: PoseTerminalReceipt): SavedFileState =>
  mirror().get(receipt.key)?.file ?? 'unknown';

/** Replace the receipt's message. They also make the shown task differ, so that its card renders again. */
const FILE_MESSAGES: Partial<Record<SavedFileState, string>> = {
  missing: '原文件已不在保存目录，可以重新下载',
  unconfirmed: '保存结果未能确认，请核查原目录；如果没有图片，可另存到其他目录',
};

/** Damaged records are skipped. Of receipts whose cards have expired the tasks, by far their largest part, are dropped. */
export async function loadPoseTerminalReceipts(
  accountScope: string,
  businessMode: BusinessMode,
): Promise<void> {
  const before = new Map(mirror());
  const storedIds = new Set(loadGenerationTasks().map(({ id }) => id));
  for await (const receipt of poseTerminalDb().readAll()) {
    const isOwn = receipt.accountScope === accountScope && receipt.businessMode === businessMode;
    // A write that ended during the read is newer.
    const isCurrent = before.get(receipt.key)?.receipt === mirror().get(receipt.key)?.receipt;
    if (!isOwn || !isCurrent || !isValidPoseReceipt(receipt)) continue;
    const isShown = isPoseReceiptListed(receipt) || storedIds.has(receipt.id);
    remember(isShown ? receipt : { ...receipt, originalTask: undefined });
  }
  announceTaskChange();
}

/** Writes, reads back, and only then shows the receipt. The first carried task of a key stays. */
export async function writePoseTerminalReceipt(
  fields: Omit<PoseTerminalReceipt, 'key' | 'version'>,
): Promise<PoseTerminalReceipt> {
  const key = poseTerminalReceiptKey(fields.accountScope, fields.businessMode, fields.id);
  const originalTask = mirror().get(key)?.receipt.originalTask ?? fields.originalTask;
  const text = JSON.stringify({ ...fields, originalTask, key, version: originalTask ? 2 : 1 });
  const receipt: PoseTerminalReceipt = JSON.parse(text);
  if (!isValidPoseReceipt(receipt)) throw new UserRefusal('原任务终态身份不完整');
  await writeInTurn()(async () => {
    await poseTerminalDb().put(receipt);
    if (JSON.stringify(await poseTerminalDb().read(key)) !== text)
      throw new UserRefusal('本地终态记录写回校验失败');
    remember(receipt, undefined, isoNow());
  });
  announceTaskChange();
  return receipt;
}

function entryOf(task: GenerationTask): MirrorEntry | undefined {
  if (task.page !== 'pose_generation') return undefined;
  const entry = mirror().get(
    poseTerminalReceiptKey(task.storageAccountScope ?? '', task.businessMode, task.id),
  );
  if (!entry) return undefined;
  const { receipt } = entry;
  const isSame =
    ((task.taskId ?? '') === receipt.taskId || (receipt.version === 1 && !task.taskId)) &&
    task.selectedClientModel === receipt.selectedClientModel &&
    task.generationBatchId === receipt.generationBatchId &&
    [task.outputDir, task.details?.poseLegacyOriginalOutputDir].includes(receipt.originalOutputDir);
  return isSame ? entry : undefined;
}

export const findPoseTerminalReceipt = (task: GenerationTask): PoseTerminalReceipt | undefined =>
  entryOf(task)?.receipt;

function overlaid(task: GenerationTask, { receipt, file, writtenAt }: MirrorEntry): GenerationTask {
  const { phase, savedOutputDir, savedPaths, previewImages, resultUrls, resultLost } = receipt;
  const isVerified = file === 'verified';
  const isPreviewOnly = file === 'preview' && previewImages.length === 1 && savedPaths.length === 0;
  const images = isVerified || isPreviewOnly ? previewImages : resultUrls;
  return {
    ...task,
    taskId: receipt.taskId || undefined,
    status: isVerified ? '已完成' : POSE_PHASE_STATUSES[phase],
    progress: isVerified || phase === 'failed' ? 100 : task.progress,
    chargedPoints: receipt.chargedPoints ?? task.chargedPoints,
    outputDir: savedOutputDir,
    resultImages: phase === 'review_required' ? [] : images,
    generationOriginalResultImages: resultUrls,
    message: FILE_MESSAGES[file] ?? receipt.message,
    details: {
      ...task.details,
      poseLegacyOriginalOutputDir: receipt.originalOutputDir,
      legacyLastConfirmedStatus: receipt.serverStatus,
      ...(resultLost !== undefined && { [RESULT_LOST]: resultLost }),
      ...(isVerified && { 保存目录: savedOutputDir, 已保存路径: savedPaths.join('\n') }),
    },
    updatedAt: writtenAt ?? task.updatedAt,
  };
}

/** The task as it is shown; unchanged when it has no receipt. */
export function overlayPoseTerminalReceipt(task: GenerationTask): GenerationTask {
  const entry = entryOf(task);
  if (!entry) return task;
  const shown = entry.overlays.get(task) ?? overlaid(task, entry);
  entry.overlays.set(task, shown);
  return shown;
}

/** The tasks that receipts carry, as they were stored. */
export const carriedPoseTasks = (
  accountScope: string,
  businessMode: BusinessMode,
  isWanted: (receipt: PoseTerminalReceipt) => boolean = () => true,
): GenerationTask[] =>
  [...mirror().values()].flatMap(({ receipt }) =>
    receipt.accountScope === accountScope && receipt.businessMode === businessMode && isWanted(receipt)
      ? (receipt.originalTask ?? [])
      : [],
  );

/** The picture is paid for, and not a file yet. */
export const isPosePictureUnsaved = ({ phase }: PoseTerminalReceipt): boolean =>
  phase === 'result_ready' || phase === 'saving' || phase === 'save_failed';

/** Ended tasks leave the page when those of other pages do; receipts stay for good. */
export const isPoseReceiptListed = (receipt: PoseTerminalReceipt): boolean =>
  receipt.phase === 'review_required' ||
  isPosePictureUnsaved(receipt) ||
  (receipt.originalTask !== undefined && isFresh(receipt.originalTask));

export const listPoseReceiptOriginalTasks = (
  accountScope: string,
  businessMode: BusinessMode,
): GenerationTask[] =>
  carriedPoseTasks(accountScope, businessMode, isPoseReceiptListed).map(overlayPoseTerminalReceipt);

/** Ignored for a receipt that a later write has replaced. Marks made together are announced once. */
export function markPoseTerminalFileState(receipt: PoseTerminalReceipt, file: SavedFileState): void {
  const entry = mirror().get(receipt.key);
  if (entry?.receipt !== receipt) return;
  remember(receipt, file, entry.writtenAt);
  const state = announcement();
  if (state.isQueued) return;
  state.isQueued = true;
  queueMicrotask(() => {
    state.isQueued = false;
    announceTaskChange();
  });
}

export function isPoseSavedFileMissing(task: GenerationTask): boolean {
  const receipt = findPoseTerminalReceipt(task);
  return receipt !== undefined && fileStateOf(receipt) === 'missing';
}

export const isPoseSaveUnconfirmed = (task: GenerationTask): boolean => entryOf(task)?.file === 'unconfirmed';

/** An earlier version kept only a preview. The file may exist, so the picture is never saved again. */
export function isPoseSavedWithoutPath(task: GenerationTask): boolean {
  const receipt = findPoseTerminalReceipt(task);
  return receipt?.phase === 'saved' && receipt.savedPaths.length === 0;
}

export const isPoseReceiptSettled = (receipt: PoseTerminalReceipt | undefined): boolean =>
  receipt !== undefined &&
  (['failed', 'review_required', 'submit_rejected', 'cancelled'].includes(receipt.phase) ||
    fileStateOf(receipt) === 'verified');

/** The service has finished the request, so another picture may be made from it. */
export function hasPoseTerminalOutcome(task: GenerationTask): boolean {
  const receipt = findPoseTerminalReceipt(task);
  return receipt?.taskId === task.taskId && (receipt?.phase === 'failed' || receipt?.phase === 'saved');
}
