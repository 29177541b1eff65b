import { withoutFullStop } from '../../../contracts/errors/failureMessage';
import { awaitsSettlement } from '../legacy/needsLegacyRecovery';
import { type GenerationTask, isCancelledUnsent, isSplitSummary } from '../records/GenerationTask';
import { isAt } from '../records/requestStage';
import { taskPointDisplay } from '../records/taskDisplay';

/** Accepted by the legacy queue, which may still reject it. */
export const isQueued = ({ taskId }: GenerationTask): boolean => Boolean(taskId?.startsWith('imageq_'));

export const isRefundedImage = (task: GenerationTask): boolean =>
  task.page === 'multi_image' &&
  isQueued(task) &&
  task.details?.legacyLastConfirmedStatus === 'timeout_refunded' &&
  isAt(task, 'failed') &&
  task.chargedPoints === '0';

const isRefundedPose = (task: GenerationTask): boolean =>
  task.page === 'pose_generation' &&
  task.details?.legacyLastConfirmedStatus === 'timeout_refunded' &&
  isAt(task, 'failed');

/** Nothing has left the computer. */
const isUnsent = (task: GenerationTask): boolean =>
  !task.taskId && task.generationSubmissionState === 'unconfirmed' && isAt(task, 'waiting', 'failed');

export function pointsText(task: GenerationTask): string {
  if (task.details?.计费展示 && isSplitSummary(task)) return task.details.计费展示;
  if (awaitsSettlement(task)) return '正在核对实扣';
  if (isRefundedImage(task) || isRefundedPose(task)) return '0 点';
  if (isUnsent(task)) return '未扣点';
  const { page, status = '', chargedPoints, estimatedPoints } = task;
  const isVideo = page === 'video';
  const estimate = isVideo ? estimatedPoints : '';
  const text = taskPointDisplay(status, chargedPoints, estimate, isVideo, isCancelledUnsent(task));
  return /^\d/.test(text) ? `${text} 点` : text;
}

/** Begins a sentence about a request whose outcome is open. */
export function chargedSoFar({ status, chargedPoints = '' }: GenerationTask): string {
  const isAmount = chargedPoints.trim() !== '' && Number(chargedPoints) >= 0;
  return isAmount
    ? `已预扣 ${taskPointDisplay(status ?? '', chargedPoints, '')}，`
    : '预扣情况以服务端记录为准，';
}

/** A seller's first question after a failure is whether it was charged. */
export function withPointsNote(message: string, task: GenerationTask): string {
  // "扣点校验未通过" gives the reason for a refusal, and leaves the question open.
  if (pointsText(task) !== '未扣点' || /扣点(?!校验)|退款|返还/.test(message)) return message;
  return message ? `${withoutFullStop(message)}，未扣点` : '未扣点';
}
