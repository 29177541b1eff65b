import {
  POSE_FAILURE_STATUSES,
  POSE_SUCCESS_STATUSES,
  POSE_TERMINAL_STATUSES,
  type PoseSubTask,
  type PoseTask,
  poseStatusLabel,
} from '../../../../contracts/pose/PoseTask';
import type { Tone } from '../../../ui/Tone';
import { hasPoseResult, poseResultsOf } from '../results/poseSnapshots';
import type { PoseTaskCard } from '../store/PoseState';
import { NEVER_ARRIVED, RECONNECTING } from '../submit/poseErrors';

/** What a tile shows of a request or of one output. */
export interface PoseTileView {
  /** `warning` is a task that is set aside for manual review. */
  tone: Tone;
  badge: string;
  /** What the badge doesn't say. Shown in the frame while there is no result. */
  waitingLabel?: string;
  result?: PoseSubTask;
  errorCode?: string;
}

const CARD_WORDS: Record<PoseTaskCard['status'], { waiting: string; tooltip: string }> = {
  queued: { waiting: '等待中', tooltip: '等待提交' },
  uploading: { waiting: '上传中', tooltip: '上传模特图' },
  quoting: { waiting: '准备中', tooltip: '正在获取服务端报价' },
  submitting: { waiting: '提交中', tooltip: '正在提交' },
  accepted: { waiting: '生成中', tooltip: '已受理，正在查询结果' },
  submit_unknown: { waiting: RECONNECTING, tooltip: RECONNECTING },
  quote_changed: { waiting: '请重试', tooltip: '报价已变化，请重新选择后生成' },
  missing: { waiting: '未送达', tooltip: NEVER_ARRIVED },
  failed: { waiting: '生成失败', tooltip: '提交失败' },
};

function toneOf(isSetAside: boolean, isFailed: boolean, isCompleted: boolean): Tone {
  if (isSetAside) return 'warning';
  if (isFailed) return 'error';
  return isCompleted ? 'success' : 'working';
}

const SAVED = { tone: 'success', badge: poseStatusLabel('completed'), waitingLabel: '已保存' } as const;
const SYNCING = '图片正在同步';

export function poseCardView(card: PoseTaskCard, task: PoseTask | undefined, isSaved: boolean) {
  const words = CARD_WORDS[card.status];
  if (!task && isSaved) return { ...SAVED, tooltip: SAVED.badge };
  if (!task) {
    const tone = toneOf(false, ['failed', 'quote_changed', 'missing'].includes(card.status), false);
    const view: PoseTileView = { tone, badge: words.waiting };
    return { ...view, tooltip: words.tooltip };
  }
  const { status, subTasks } = task;
  const [result] = poseResultsOf(task);
  const tone = toneOf(
    status === 'submission_unknown',
    POSE_FAILURE_STATUSES.has(status),
    POSE_SUCCESS_STATUSES.has(status) && result !== undefined,
  );
  const isSyncing =
    tone === 'working' &&
    !result &&
    subTasks.some((item) => item.imageUrl || POSE_TERMINAL_STATUSES.has(item.status));
  const badge = poseStatusLabel(status);
  const errorCode = subTasks.find((item) => item.errorCode)?.errorCode;
  const view: PoseTileView = {
    tone,
    badge,
    waitingLabel: isSyncing ? SYNCING : undefined,
    result,
    errorCode,
  };
  return { ...view, tooltip: badge };
}

export function poseSubTaskView(task: PoseTask, item: PoseSubTask): PoseTileView {
  const statuses = [task.status, item.status];
  const result = hasPoseResult(item) ? item : undefined;
  const tone = toneOf(
    task.status === 'submission_unknown',
    statuses.some((status) => POSE_FAILURE_STATUSES.has(status)),
    result !== undefined && statuses.every((status) => POSE_SUCCESS_STATUSES.has(status)),
  );
  const ownStatus = item.status === 'unverified' ? 'quality_pending' : item.status;
  const badge = poseStatusLabel(task.status === 'needs_reconcile' ? task.status : ownStatus);
  const waitingLabel = item.imageUrl ? SYNCING : undefined;
  return { tone, badge, waitingLabel, result, errorCode: item.errorCode };
}

export const pointLines = ({ chargedPoints, refundedPoints }: Partial<PoseTask> = {}): string[] => [
  ...(chargedPoints ? [`实扣 ${chargedPoints} 点`] : []),
  ...(Number(refundedPoints) > 0 ? [`已退 ${refundedPoints} 点`] : []),
];

export const SUPPORT_ADVICE = '；请联系客服核对原任务，勿重复生成。';
export const UNVERIFIED_NOTE = '图片已返回，仍在验姿；可以预览或保存待验图。';
