import type { BusinessMode } from '../../../contracts/values/businessMode';
import type { GenerationTask } from '../records/GenerationTask';

/** The status shown for each phase. A `saved` receipt reads "已完成" only once its file is verified. */
export const POSE_PHASE_STATUSES = {
  failed: '生成失败',
  submit_rejected: '提交失败',
  cancelled: '已取消生成',
  review_required: '结果待核查',
  result_ready: '待保存结果',
  saving: '保存待核查',
  save_failed: '保存失败',
  saved: '保存待核查',
} as const;

export type PoseTerminalPhase = keyof typeof POSE_PHASE_STATUSES;

/** How a legacy pose-generation request ended. It outlives the journal entry and the task list. */
export interface PoseTerminalReceipt {
  key: string;
  /** 2 when it carries `originalTask`. */
  version: 1 | 2;
  accountScope: string;
  businessMode: BusinessMode;
  id: string;
  /** Empty for a request that the service never accepted. */
  taskId: string;
  selectedClientModel: string;
  generationBatchId: string;
  originalOutputDir: string;
  savedOutputDir: string;
  phase: PoseTerminalPhase;
  /** The last status that the service confirmed, or "local". */
  serverStatus: string;
  chargedPoints?: string;
  resultUrls: string[];
  savedPaths: string[];
  previewImages: string[];
  /** The task's `RESULT_LOST`. */
  resultLost?: string;
  message: string;
  originalTask?: GenerationTask;
}

export const poseTerminalReceiptKey = (accountScope: string, businessMode: string, id: string): string =>
  JSON.stringify([accountScope, businessMode, id]);

function matchesPoseReceiptOriginalTask(receipt: PoseTerminalReceipt, task?: GenerationTask): boolean {
  return (
    task?.page === 'pose_generation' &&
    task.storageAccountScope === receipt.accountScope &&
    task.businessMode === receipt.businessMode &&
    task.id === receipt.id &&
    (task.taskId ?? '') === receipt.taskId &&
    task.selectedClientModel === receipt.selectedClientModel &&
    task.generationBatchId === receipt.generationBatchId &&
    task.outputDir === receipt.originalOutputDir &&
    task.regenerateRequest?.submitMethod === 'generation' &&
    task.regenerateRequest.payload?.client_request_id === receipt.id
  );
}

/** Stored records are passed as they are, so every field that readers rely on is checked. */
export function isValidPoseReceipt(receipt: PoseTerminalReceipt): boolean {
  const { accountScope, businessMode, id, taskId, phase, version, originalTask } = receipt;
  const isLocal = phase === 'submit_rejected' || phase === 'cancelled';
  const { selectedClientModel, generationBatchId, originalOutputDir, savedOutputDir } = receipt;
  return (
    receipt.key === poseTerminalReceiptKey(accountScope, businessMode, id) &&
    Object.hasOwn(POSE_PHASE_STATUSES, phase) &&
    [accountScope, id, selectedClientModel, generationBatchId, originalOutputDir, savedOutputDir].every(
      Boolean,
    ) &&
    [receipt.resultUrls, receipt.savedPaths, receipt.previewImages].every(Array.isArray) &&
    (isLocal ? version === 2 && !taskId : Boolean(taskId)) &&
    (version === 1 || (version === 2 && matchesPoseReceiptOriginalTask(receipt, originalTask)))
  );
}
