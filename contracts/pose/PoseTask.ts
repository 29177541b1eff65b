export const POSE_CHANGE_MODES = [
  { id: 'smart', label: '智能换姿' },
  { id: 'text', label: '文字换姿' },
  { id: 'image', label: '以图换姿' },
] as const;

export type PoseChangeMode = (typeof POSE_CHANGE_MODES)[number]['id'];

export const isPoseChangeMode = (value: unknown): value is PoseChangeMode =>
  POSE_CHANGE_MODES.some(({ id }) => id === value);

export interface PoseSubTask {
  subTaskId: string;
  status: string;
  chargedPoints: string;
  refundedPoints: string;
  /** The service raises it when it generates this output again. */
  attemptCount?: number;
  resultAccessPath?: string;
  genericResultUrl?: string;
  /** Only its presence counts: a result exists that can't be fetched yet. */
  imageUrl?: string;
  errorCode?: string;
  poseMatchStatus?: string;
  poseWarning?: string;
}

/** Points are decimal texts, empty when the service gave none. */
export interface PoseTask {
  mainTaskId: string;
  mode: PoseChangeMode;
  status: string;
  estimatedGenerationPoints: string;
  chargedPoints: string;
  refundedPoints: string;
  subTasks: PoseSubTask[];
  queryRoute?: 'v2';
  canResubmit?: boolean;
  requiresSupport?: boolean;
}

export interface PoseHistoryItem extends Pick<PoseTask, 'mainTaskId' | 'status' | 'queryRoute'> {
  mode?: PoseChangeMode;
  /** "pose:" and the request id. */
  clientRequestId?: string;
  count?: number;
  chargedPoints?: string;
  createdAt?: string;
}

export const POSE_SUCCESS_STATUSES: ReadonlySet<unknown> = new Set([
  'completed',
  'success',
  'partial_success',
]);
export const POSE_FAILURE_STATUSES: ReadonlySet<unknown> = new Set([
  'failed',
  'quality_failed',
  'timeout_refunded',
]);
export const POSE_TERMINAL_STATUSES: ReadonlySet<unknown> = new Set([
  ...POSE_SUCCESS_STATUSES,
  ...POSE_FAILURE_STATUSES,
  'submission_unknown',
]);

const STATUS_LABELS = new Map([
  ['queued', '排队中'],
  ['processing', '生成中'],
  ['quality_pending', '验姿中'],
  ['needs_reconcile', '正在恢复连接'],
  ['completed', '已完成'],
  ['success', '已完成'],
  ['partial_success', '部分完成'],
  ['failed', '失败'],
  ['quality_failed', '验姿失败'],
  ['timeout_refunded', '超时已退点'],
  ['submission_unknown', '提交待人工核查'],
]);

export const poseStatusLabel = (status: string): string => STATUS_LABELS.get(status) ?? status;

export const isPoseTaskInGoodStanding = ({ status }: Pick<PoseTask, 'status'>): boolean =>
  !POSE_FAILURE_STATUSES.has(status) && status !== 'needs_reconcile' && status !== 'submission_unknown';

/** How the service names a pose-change request in receipts and in the account history. */
export const poseWireRequestId = (clientRequestId: string): string => `pose:${clientRequestId}`;

/** Tasks of the service's durable queue, whose admission may end up under manual review. */
export const isQueuedPoseTaskId = (taskId: string | undefined): boolean =>
  Boolean(taskId?.startsWith('poseq_'));

export const poseResultAccessPath = (taskId: string, subTaskId: string): string =>
  `/client/pose/tasks/${encodeURIComponent(taskId)}/results/${encodeURIComponent(subTaskId)}/access`;
