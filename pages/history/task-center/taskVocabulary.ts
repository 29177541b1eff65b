import { normalizeTaskKey } from '../../../contracts/values/normalizeTaskKey';
import type { PageKey } from '../../../contracts/values/pages';
import {
  formatExactPoints,
  formatVideoEstimatedPoints,
  isZeroPointValue,
} from '../../../contracts/values/points';
import { workPage } from '../../../contracts/values/workNames';
import type { RequestStage } from '../../tasks/records/requestStage';
import type { Tone } from '../../ui/Tone';

export type TaskStatusClass = 'succeeded' | 'failed' | 'running' | 'unknown';

/** For tasks of this computer. The service's are told apart by their words, see `taskStatusClass`. */
export const STAGE_CLASSES: Record<RequestStage, TaskStatusClass> = {
  preparing: 'running',
  waiting: 'unknown',
  unanswered: 'running',
  missing: 'unknown',
  running: 'running',
  saving: 'running',
  unsaved: 'failed',
  saved: 'succeeded',
  failed: 'failed',
  cancelled: 'unknown',
  review: 'unknown',
};

/** A map, so that a key from the service such as "constructor" finds nothing. */
export const labelTable = (labels: Record<string, string>) => new Map(Object.entries(labels));

const TASK_STATUS_LABELS = labelTable({
  completed: '已完成',
  complete: '已完成',
  done: '已完成',
  succeeded: '已完成',
  success: '已完成',
  failed: '失败',
  failure: '失败',
  error: '失败',
  queued: '排队中',
  queue: '排队中',
  pending: '排队中',
  processing: '处理中',
  processing_result: '正在保存成品',
  running: '处理中',
  generating: '生成中',
  submitted: '已提交',
  uploading: '上传中',
  saving: '保存中',
  waiting_device: '等待软件连接',
  claimed: '本机处理中',
  unknown: '结果待核对',
  submission_unknown: '提交结果待确认',
  reserved: '已受理',
  dispatching: '提交中',
  timeout: '处理超时',
  生成完成: '已完成',
});

export const TASK_STATUS_FILTERS = [
  { value: 'all', label: '全部状态' },
  { value: 'running', label: '当前执行' },
  { value: 'succeeded', label: '成功' },
  { value: 'failed', label: '失败' },
  { value: 'unknown', label: '其他' },
];

const isOfPages =
  (...pages: PageKey[]) =>
  (type: string): boolean =>
    pages.includes(workPage([type]) ?? 'task_center');

/** Tasks that make a text, and have no picture to show. */
export const isTextTaskType = isOfPages('content_agent', 'xiaohongshu_note', 'douyin_post');

export const isVideoTaskType = isOfPages(
  ...(['video', 'videoBatch', 'motion_transfer', 'video_upscale'] as const),
  ...(['video_replace_person', 'video_subtitle_erase', 'watermark_remove'] as const),
);

export const taskStatusLabel = (status: string): string =>
  TASK_STATUS_LABELS.get(normalizeTaskKey(status)) || status || '-';

const RUNNING =
  /排队|上传|处理中|生成中|等待|running|pending|processing|queued|submitted|waiting_device|claimed|reserved|dispatching/i;

export function taskStatusClass(status: string): TaskStatusClass {
  if (/完成|成功|succeed|success|completed|done/i.test(status)) return 'succeeded';
  if (/失败|异常|超时|failed|error/i.test(status)) return 'failed';
  return RUNNING.test(status) ? 'running' : 'unknown';
}

export const taskStatusTone: Record<TaskStatusClass, Tone> = {
  succeeded: 'success',
  failed: 'error',
  running: 'working',
  unknown: 'neutral',
};

export function chargedPointsCell(status: TaskStatusClass, points: string): string {
  if (points === '-') return points;
  return status === 'failed' && isZeroPointValue(points) ? '未扣点' : formatExactPoints(points);
}

export function estimatedPointsCell(type: string, points: string): string {
  if (points === '-') return points;
  return isOfPages('video', 'videoBatch')(type)
    ? formatVideoEstimatedPoints(points)
    : formatExactPoints(points);
}
