import { normalizeTaskKey, readableCode } from '../../../contracts/values/normalizeTaskKey';
import {
  formatExactPoints,
  formatVideoEstimatedPoints,
  isZeroPointValue,
} from '../../../contracts/values/points';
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

const TASK_TYPE_LABELS = labelTable({
  product: '四图生成',
  product_main: '四图生成',
  product_main_ai: 'AI 四图生成',
  detail: '详情页生成',
  white: '白底图',
  white_bg: '白底图',
  sku: 'SKU 图片',
  sku_image: 'SKU 图片',
  image: 'SKU 图片',
  poster: '图片生成',
  multi_image: '图片生成',
  buyer_show: '买家秀生成',
  buyer_show_batch: '买家秀批量',
  product_package: '一键商品素材包',
  ecommerce_set: '商品套图',
  pose: '模特换姿',
  video: '视频生成',
  video_generation: '视频生成',
  motion_transfer: '动作迁移',
  watermark_remove: '视频去水印',
  canvas: '创作画布',
  content_agent: '文案脚本',
  short_video_script: '视频脚本文案',
  live_selling_script: '口播带货脚本',
  store_visit_script: '探店脚本',
  xiaohongshu_note: '小红书笔记',
  douyin_post: '抖音图文',
  douyin_image_text: '抖音图文',
  title_copy: '标题文案',
  topic: '选题生成',
  hot_clone: '爆款参考',
  asset_library: '资产库',
  style_library: '风格库',
  task_center: '统一任务队列',
});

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

export const taskTypeLabel = (text: string): string =>
  TASK_TYPE_LABELS.get(normalizeTaskKey(text)) || readableCode(text) || '生成任务';

/** Tasks that make a text, and have no picture to show. */
export const isTextTaskType = (type: string): boolean => /文案|脚本|笔记|图文|选题/.test(type);

export function taskRowName(name: string, type = '生成任务'): string {
  const key = normalizeTaskKey(name);
  if (!key || key === normalizeTaskKey(type)) return taskTypeLabel(type);
  return TASK_TYPE_LABELS.get(key) ?? name.trim();
}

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
  return type === '视频生成' ? formatVideoEstimatedPoints(points) : formatExactPoints(points);
}
