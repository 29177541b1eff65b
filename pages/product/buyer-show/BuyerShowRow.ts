import type { BusinessMode } from '../../../contracts/values/businessMode';
import { fileBaseName } from '../../../contracts/values/safeFilePart';
import { outputFolderRefusal } from '../../api/outputFolders';
import type { BatchForm } from '../../forms/batch/PictureBatch';
import { capabilityTier } from '../../forms/capabilityOptions';
import type { Missing } from '../../forms/useMissingField';
import { cardState } from '../../tasks/cards/cardState';
import { isUnsent, type PendingImageRequest } from '../../tasks/generation-v2/PendingImageRequest';
import { allRequests, type OrderPlan } from '../../tasks/generation-v2/planOrder';
import type { RunnerCapability } from '../../tasks/generation-v2/RunnerCapability';
import type { GenerationTask } from '../../tasks/records/GenerationTask';
import { pageHistory } from '../../tasks/records/generationTaskStore';
import { type PictureState, pictureStates } from '../../tasks/records/pictureState';
import { type RequestStage, stageOf } from '../../tasks/records/requestStage';
import type { MessageReason } from '../../ui/Tone';
import {
  type BuyerShowOptions,
  type BuyerShowSubject,
  buyerShowRequestKey,
  defaultBuyerShowOptions,
} from './buyerShowTask';

export type RowStep =
  'waiting' | 'uploading' | 'submitting' | 'generating' | 'saving' | 'done' | 'failed' | 'blocked';

export type RowTexts = Pick<BuyerShowSubject, 'category' | 'scene'>;

/** One product photo of a batch. A blank category or scene stands for the form's, whatever that says when it is ordered. */
export interface BuyerShowRow extends BuyerShowSubject {
  readonly id: string;
  readonly productFile: File;
  readonly referenceFile?: File;
  /** It was ordered with a buyer's photo, which a restart loses. */
  readonly hadReference?: boolean;
  /** Names the set that it was last ordered with. Its requests say how that stands, whatever the options are now. */
  readonly orderKey?: string;
  /** The texts of that set. */
  readonly orderedTexts?: RowTexts;
  /** Texts that it has in place of the form's, which are for other photos. */
  readonly kept?: Partial<RowTexts>;
  /** 恢复设置 has brought them, and 改回 takes them away. */
  readonly isRestored?: boolean;
}

/** A row and how it stands. */
export interface RowState extends RowTexts {
  row: BuyerShowRow;
  /** Names the set that the next order asks for. With `category` and `scene`, it is the last one's until it has failed. */
  setKey: string;
  step: RowStep;
  message: string;
  /** Of the message. */
  reason?: MessageReason;
}

export interface BuyerShowBatchOptions extends BuyerShowOptions {
  /** For the rows that have none of their own, as is the scene. */
  readonly category: string;
  readonly scene: string;
  readonly outputDir: string;
}

export const firstBatchOptions: BuyerShowBatchOptions = {
  ...defaultBuyerShowOptions,
  category: '',
  scene: '',
  outputDir: '',
};

export interface BuyerShowBatchForm {
  readonly businessMode: BusinessMode;
  readonly options: BuyerShowBatchOptions;
  readonly rows: readonly BuyerShowRow[];
}

export const isStepEditable = (step: RowStep): boolean => step === 'waiting' || step === 'failed';

/** The texts that the row would be ordered with. */
export const rowTexts = (row: RowTexts & Pick<BuyerShowRow, 'kept'>, options: RowTexts): RowTexts => ({
  category: row.category.trim() || (row.kept?.category ?? options.category).trim(),
  scene: row.scene.trim() || (row.kept?.scene ?? options.scene).trim(),
});

/** The row with another photo, which brings its own name unless the user has typed one. */
export const withPhoto = (
  { productName, productFile: { name } }: BuyerShowRow,
  productFile: File,
): Partial<BuyerShowRow> => ({
  productFile,
  productName: productName === fileBaseName(name) ? fileBaseName(productFile.name) : productName,
});

/** The last key of each row. An edited row is a new object. */
const lastKeys = new WeakMap<BuyerShowRow, { settings: string; key: string }>();

/** Names the set of photos that the row asks for. */
export function buyerShowRowKey(
  row: BuyerShowRow,
  { outputDir, ...options }: BuyerShowBatchOptions,
  businessMode: BusinessMode,
): string {
  const chosen = { ...options, ...rowTexts(row, options) };
  const settings = JSON.stringify([businessMode, chosen]);
  const last = lastKeys.get(row);
  if (last?.settings === settings) return last.key;
  const { productName } = row;
  const set = { ...chosen, page: 'buyer_show_batch', businessMode, productName } as const;
  const key = buyerShowRequestKey(set, row);
  lastKeys.set(row, { settings, key });
  return key;
}

const STEPS: Record<RequestStage, RowStep> = {
  preparing: 'submitting',
  waiting: 'blocked',
  unanswered: 'blocked',
  missing: 'failed',
  running: 'generating',
  saving: 'saving',
  unsaved: 'blocked',
  saved: 'done',
  failed: 'failed',
  cancelled: 'waiting',
  review: 'blocked',
};

/** `pressed`: what is being sent just now. */
function stateOf(
  key: string,
  task: GenerationTask | undefined,
  pressed: OrderPlan | null,
): Pick<RowState, 'step' | 'message' | 'reason'> {
  if (!key) return { step: 'waiting', message: '' };
  const stage = task && stageOf(task);
  const isAsked = pressed?.asked.includes(key);
  const isOld = !task || pressed?.pictures.some((earlier) => earlier.task?.id === task.id);
  if (isAsked && isOld && stage !== 'waiting') return { step: 'uploading', message: '正在上传素材' };
  if (isAsked && (stage === 'waiting' || stage === 'unanswered')) return { step: 'submitting', message: '' };
  if (!task || !stage) return { step: 'waiting', message: '尚未提交' };
  if (stage === 'waiting') return { step: 'blocked', message: '可以继续生成或取消' };
  if (stage === 'saving') return { step: 'saving', message: '正在切图并保存' };
  if (stage === 'cancelled') return { step: 'waiting', message: '已取消未提交请求' };
  const { step, message, reason } = cardState(task);
  return { step: step === 'checking' ? 'blocked' : STEPS[stage], message, reason };
}

export type RowOrder = Required<Pick<BatchForm<RowState>, 'sources' | 'keys' | 'isEmpty' | 'unit'>>;

/**
 * How the rows stand, and what the two buttons order. The start also continues what was prepared, and knows of the rows
 * that are being made; finished rows are never ordered again. `tasks` are the page's.
 */
export function readBuyerShowRows(
  { businessMode, options, rows }: BuyerShowBatchForm,
  journal: readonly PendingImageRequest[],
  tasks?: readonly GenerationTask[],
  pressed: OrderPlan | null = null,
): { states: RowState[]; start: RowOrder; retry: RowOrder } {
  const requests = allRequests(journal, pageHistory('buyer_show_batch', businessMode, tasks));
  const sets = pictureStates(
    rows.map(({ orderKey = '' }) => orderKey),
    requests,
  );
  const unsent = new Set(journal.filter(isUnsent).map(({ id }) => id));
  const keyNow = (row: BuyerShowRow) => buyerShowRowKey(row, options, businessMode);
  const states = rows.map((row, place): RowState => {
    const task = sets[place]?.task;
    const state = stateOf(row.orderKey ?? '', task, pressed);
    const isPrepared = unsent.has(task?.id ?? '');
    // Without its buyer's photo, a prepared set can only be sent as it is.
    const isKept = isPrepared && row.hadReference && !row.referenceFile;
    if (isKept && state.step === 'blocked') state.message = '将按原设置和买家参考图生成';
    const isNew = isStepEditable(state.step) || (isPrepared && !isKept);
    const texts = (!isNew && row.orderedTexts) || rowTexts(row, options);
    return { row, ...state, ...texts, setKey: isNew ? keyNow(row) : (row.orderKey ?? '') };
  });

  function canStart({ row, step }: RowState, { repeating, task }: PictureState): boolean {
    // With other options it would be another set.
    if (repeating === 'lost') return row.orderKey === keyNow(row);
    return step === 'waiting' || repeating === 'wait' || unsent.has(task?.id ?? '');
  }
  function orderOf(isChosen: (state: RowState, set: PictureState) => boolean): RowOrder {
    const chosen = states.filter((state, place) => {
      const set = sets[place];
      return set && isChosen(state, set);
    });
    return {
      sources: chosen,
      keys: chosen.map(({ setKey }) => setKey),
      isEmpty: rows.length === 0,
      unit: '个商品',
    };
  }
  return { states, start: orderOf(canStart), retry: orderOf(({ step }) => step === 'failed') };
}

/** The rows of an order keep its keys and texts. */
export function withOrder(form: BuyerShowBatchForm, states: readonly RowState[]): BuyerShowBatchForm {
  const ordered = new Map(states.map((state) => [state.row.id, state]));
  const rows = form.rows.map((row) => {
    const state = ordered.get(row.id);
    if (!state || state.setKey === row.orderKey) return row;
    const { setKey, category, scene } = state;
    return { ...row, orderKey: setKey, orderedTexts: { category, scene }, hadReference: false };
  });
  return { ...form, rows };
}

/** What still has to be filled in before these rows can be sent. */
export function missingInRows(
  rows: readonly RowState[],
  { outputDir }: BuyerShowBatchOptions,
): Missing | undefined {
  if (rows.length === 0) return { text: '请先导入商品图，已完成任务不会重复提交', field: 'photos' };
  if (rows.some(({ category }) => !category))
    return { text: '请填写每行商品类型，也可批量填入空白项', field: 'category' };
  return outputDir.trim() ? undefined : { text: '请先选择保存目录', field: 'folder' };
}

/** Why these rows can't be sent; empty when they can. */
export function buyerShowRunRefusal(
  rows: readonly RowState[],
  options: BuyerShowBatchOptions,
  capability: RunnerCapability,
): string {
  const missing = missingInRows(rows, options);
  if (missing) return missing.text;
  if (!capability.available) return capability.message;
  const tier = capabilityTier(capability, options.resolution);
  if (!tier || tier.disabled) return '当前母图清晰度暂不可用，请重新选择';
  if (!tier.ratioOptions.some(({ value }) => value === options.ratio))
    return '当前清晰度不支持此单图比例，请重新选择';
  return outputFolderRefusal(options.outputDir);
}
