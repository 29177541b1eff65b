import type { BusinessMode } from '../../../contracts/values/businessMode';
import { type WorkspaceLabel, workspaceLabel } from '../../../contracts/values/workspaces';

/** What one line of a batch makes. It is also the workspace page of its requests and templates. */
export type BatchKind = 'detail' | 'video';

export const BATCH_TEMPLATE_CONCURRENCY = 3;

export const batchOutputCount = { detail: '9', video: '1' } as const;

export const batchMaterialLabel = { detail: '商品', video: '参考图' } as const;

const TASK_LABELS = {
  detail: { domestic: '详情页图片', crossBorder: '跨境详情页' },
  video: { domestic: '视频生成', crossBorder: '跨境视频' },
};

/** Stored as the `workspace` of every line; the page finds its groups by it. */
export const batchTaskLabel = (kind: BatchKind, businessMode: BusinessMode): WorkspaceLabel =>
  workspaceLabel(TASK_LABELS[kind][businessMode]);

const MODE_LABELS = {
  detail: { domestic: '详情页批量', crossBorder: '跨境详情页批量' },
  video: { domestic: '视频批量', crossBorder: '跨境视频批量' },
};

export const batchModeLabel = (kind: BatchKind, businessMode: BusinessMode): string =>
  MODE_LABELS[kind][businessMode];
