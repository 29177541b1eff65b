import type { BusinessMode } from '../../../contracts/values/businessMode';
import { outputFolderRefusal } from '../../api/outputFolders';
import { capabilityTier } from '../../forms/capabilityOptions';
import type { Missing } from '../../forms/useMissingField';
import type { PendingImageRequest } from '../../tasks/generation-v2/PendingImageRequest';
import { planOrder } from '../../tasks/generation-v2/planOrder';
import type { RunnerCapability } from '../../tasks/generation-v2/RunnerCapability';
import type { GenerationTask } from '../../tasks/records/GenerationTask';
import { pageHistory } from '../../tasks/records/generationTaskStore';
import type { MessageReason } from '../../ui/Tone';
import { type BuyerShowOptions, type BuyerShowSubject, buyerShowRequestKey } from './buyerShowTask';

export type RowStep =
  'waiting' | 'uploading' | 'submitting' | 'generating' | 'saving' | 'done' | 'failed' | 'blocked';

/** One product photo of a batch. */
export interface BuyerShowRow extends BuyerShowSubject {
  readonly id: string;
  readonly productFile: File;
  readonly referenceFile?: File;
  readonly step: RowStep;
  readonly message: string;
  /** Of the message. */
  readonly reason?: MessageReason;
  readonly images: readonly string[];
  /** The request that stands for the row now. */
  readonly requestId?: string;
}

export interface BuyerShowBatchOptions extends BuyerShowOptions {
  /** Given to rows when they are imported. */
  readonly category: string;
  /** Also used by rows that have no scene when they are sent. */
  readonly scene: string;
  readonly outputDir: string;
}

export const BUYER_ROWS_ORDERED = '这些商品已提交过，结果会自动更新，不重复提交';

export const isRowEditable = ({ step }: BuyerShowRow): boolean => step === 'waiting' || step === 'failed';

/** Names the set of photos that the row asks for. */
export const buyerShowRowKey = (
  { productName, category, scene, ...files }: BuyerShowRow,
  options: BuyerShowBatchOptions,
  businessMode: BusinessMode,
): string =>
  buyerShowRequestKey(
    {
      ...options,
      page: 'buyer_show_batch',
      businessMode,
      productName,
      category,
      scene: scene.trim() || options.scene,
    },
    files,
  );

/**
 * What a start with these rows asks for. A photo can be added again, in a row of its own: its set may be under way, or
 * made. Equal rows are one order. A retry never makes a second set. `tasks` are the page's.
 */
export function planBuyerShowRows(
  kind: 'waiting' | 'failed',
  all: readonly BuyerShowRow[],
  options: BuyerShowBatchOptions,
  businessMode: BusinessMode,
  journal: readonly PendingImageRequest[],
  tasks?: readonly GenerationTask[],
) {
  const rows = all.filter(({ step }) => step === kind);
  const keys = rows.map((row) => buyerShowRowKey(row, options, businessMode));
  const plan = planOrder(keys, journal, pageHistory('buyer_show_batch', businessMode, tasks));
  const isMissing = (key: string) => plan.pictures[keys.indexOf(key)]?.repeating === 'anew';
  const asked = kind === 'failed' ? plan.asked.filter(isMissing) : plan.asked;
  function noteOf(): string {
    const others = rows.length - asked.length;
    if (others === 0 || (plan.isAnew && asked.length > 0)) return plan.note;
    if (asked.length > 0) return `本次只生成 ${asked.length} 个商品，其余 ${others} 个不重复生成`;
    return (plan.isUnderWay && plan.note) || BUYER_ROWS_ORDERED;
  }
  return {
    asked,
    note: noteOf(),
    ofKey: (key: string) => rows.filter((_, place) => keys[place] === key),
    /** The rows that get no new request, each with the one that stands for it. */
    earlier: rows.flatMap((row, place) => {
      const task = plan.pictures[place]?.task;
      return task && !asked.includes(keys[place] ?? '') ? { row, task } : [];
    }),
  };
}

/** What still has to be filled in before these rows can be sent. */
export function missingInRows(
  rows: readonly BuyerShowRow[],
  kind: 'waiting' | 'failed',
  { outputDir }: BuyerShowBatchOptions,
): Missing | undefined {
  if (rows.length === 0)
    return kind === 'failed'
      ? { text: '暂无可重试的生成失败任务' }
      : { text: '请先导入商品图，已完成任务不会重复提交', field: 'photos' };
  if (rows.some(({ category }) => !category.trim()))
    return { text: '请填写每行商品类型，也可批量填入空白项', field: 'category' };
  return outputDir.trim() ? undefined : { text: '请先选择保存目录', field: 'folder' };
}

/** Why these rows can't be sent; empty when they can. */
export function buyerShowRunRefusal(
  rows: readonly BuyerShowRow[],
  kind: 'waiting' | 'failed',
  options: BuyerShowBatchOptions,
  capability: RunnerCapability,
): string {
  const missing = missingInRows(rows, kind, options);
  if (missing) return missing.text;
  if (!capability.available) return capability.message;
  const tier = capabilityTier(capability, options.resolution);
  if (!tier || tier.disabled) return '当前母图清晰度暂不可用，请重新选择';
  if (!tier.ratioOptions.some(({ value }) => value === options.ratio))
    return '当前清晰度不支持此单图比例，请重新选择';
  return outputFolderRefusal(options.outputDir);
}
