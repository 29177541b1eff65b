/*
 * Picks the sign and text that cover a pose card's frame, from the task's raw status and the card
 * state derived from it. The checks run in order and the first match wins; undefined leaves the
 * frame to the picture or the percentage.
 */
import { isPoseSaveUnconfirmed } from '../pose-receipts/poseTerminalReceipts';
import type { GenerationTask } from '../records/GenerationTask';
import type { CardState } from './cardState';

/** What a pose card shows in its frame in place of the picture or the percentage. */
export interface PoseOverlay {
  sign: 'busy' | 'cancelled' | 'failed' | 'review';
  text: string;
  note?: string;
}

export function poseOverlay(
  task: GenerationTask,
  { step, word }: CardState,
  hasImages: boolean,
): PoseOverlay | undefined {
  const { status, taskId, details } = task;
  const confirmed = details?.legacyLastConfirmedStatus;
  // Comes before the status checks, so the state's own word wins over the raw status.
  if (step === 'failed' && confirmed === 'timeout_refunded') return { sign: 'failed', text: word };
  // The user compares the picture with the folder's content.
  if (step === 'unsaved') return isPoseSaveUnconfirmed(task) ? undefined : { sign: 'failed', text: word };
  if (status === '已取消生成') return { sign: 'cancelled', text: word };
  if (status === '提交失败' && !taskId) return { sign: 'failed', text: status };
  if (status === '结果待核查')
    return { sign: 'review', text: confirmed === 'submission_unknown' ? word : '需人工核查' };
  if (step !== 'running' || hasImages) return undefined;
  // Without a task id or a confirmed submission, the text doesn't claim that pictures are being
  // processed.
  if (!taskId && task.generationSubmissionState === 'unconfirmed') return { sign: 'busy', text: word };
  return { sign: 'busy', text: '图片处理中', note: word === '生成中' ? undefined : word };
}
