import {
  imageSetModeLabel,
  isSetMode,
  SET_MODES,
  type SetMode,
} from '../../../contracts/ecommerce-set/setModes';
import { recordText } from '../../../contracts/values/fieldText';
import { asPlainObject, recordsIn } from '../../../contracts/values/records';
import { withPointsNote } from '../../tasks/cards/cardPoints';
import { type CardStep, cardState } from '../../tasks/cards/cardState';
import type { GenerationTask } from '../../tasks/records/GenerationTask';
import { recordMessage } from '../../tasks/records/recordMessage';
import type { MessageReason } from '../../ui/Tone';
import type { EcommerceSetItemResult, SetItemResults } from '../replies/mapSetItemResults';
import type { DesignerPhase } from '../state/designerPhase';
import { mergeSetPreviewGroup, readSetPreview, type SetResultSpec } from './setPreview';
import { childrenOf, hasEnded, imageNumberOf, isWholeSetV2, setChildResult, setMembers } from './setRecords';
import { summariseSet } from './summariseSet';

/** What the screen shows of a set. */
export interface SetView {
  results: SetItemResults;
  spec: SetResultSpec | null;
  phase: DesignerPhase;
  statusLine: string;
  statusReason?: MessageReason;
}

const PHASES: Record<CardStep, DesignerPhase> = {
  running: 'generating',
  saving: 'generating',
  checking: 'generating',
  waiting: 'idle',
  unsaved: 'save_failed',
  done: 'all_success',
  failed: 'generation_failed',
  cancelled: 'generation_failed',
  stopped: 'generation_failed',
};

function phaseOf(record: GenerationTask): DesignerPhase {
  const phase = PHASES[cardState(record).step];
  const isPartial = (record.resultImages?.length ?? 0) < Number(record.outputCount);
  return phase === 'all_success' && isPartial ? 'partial_success' : phase;
}

function lineOf(record: GenerationTask, fallback: string): Pick<SetView, 'statusLine' | 'statusReason'> {
  const { text, reason } = recordMessage(record);
  return text ? { statusLine: withPointsNote(text, record), statusReason: reason } : { statusLine: fallback };
}

function specOf({ details = {}, outputCount, resultImages = [] }: GenerationTask, pageMode: SetMode) {
  return {
    resolution: details.分辨率 || '原任务',
    count: Number(outputCount) || resultImages.length,
    mode: SET_MODES.find((mode) => imageSetModeLabel(mode) === details.模式) ?? pageMode,
    format: details.格式 === 'png' ? 'png' : 'jpeg',
  };
}

/** The images that a record holds itself, at their places in the set. */
function ownResults(record: GenerationTask): SetItemResults {
  const number = imageNumberOf(record);
  if (number > 0) return cardState(record).step === 'waiting' ? {} : { [number]: setChildResult(record) };
  const { resultImages: images = [], generationOutputs: outputs, taskId } = record;
  const positions =
    record.generationResultIndexes ??
    outputs?.filter(({ status }) => status === 'completed').map(({ index }) => index);
  const isPlaced =
    positions?.length === images.length && positions.every((at) => Number.isInteger(at) && at >= 0);
  return Object.fromEntries(
    images.map((url, place) => [
      (isPlaced ? (positions[place] ?? place) : place) + 1,
      { status: 'succeeded', url, taskId },
    ]),
  );
}

function wholeSetV2View(record: GenerationTask, pageMode: SetMode): SetView {
  const payload = asPlainObject(record.regenerateRequest?.payload);
  const indexes = recordsIn(payload.items).map(({ index }) => Number(index));
  const { taskId, resultImages = [] } = record;
  const made = ownResults(record);
  const isOver = hasEnded(record) || resultImages.length > 0;
  const missing = (index: number): EcommerceSetItemResult =>
    isOver
      ? { status: 'failed', taskId, error: `第 ${index} 张：未返回可保存结果` }
      : { status: 'running', taskId };
  const shown = taskId || resultImages.length > 0 ? indexes : [];
  return {
    results: Object.fromEntries(shown.map((index) => [index, made[index] ?? missing(index)])),
    spec: {
      resolution: recordText(payload, ['resolution'], '1K'),
      count: indexes.length,
      mode: isSetMode(payload.mode) ? payload.mode : pageMode,
      format: recordText(payload, ['format'], 'jpeg'),
    },
    phase: phaseOf(record),
    ...lineOf(record, isOver ? '原结果已恢复，可再次保存' : '原任务状态已更新'),
  };
}

/** Works for every record of the designer: a set, one of its images, a redo, or a record of a retired route. */
export function setRecordView(
  record: GenerationTask,
  records: readonly GenerationTask[],
  pageMode: SetMode,
): SetView {
  if (isWholeSetV2(record)) return wholeSetV2View(record, pageMode);
  const children = childrenOf(record.id, records);
  const spec = specOf(record, pageMode);
  const merged = mergeSetPreviewGroup(record, records);
  if (merged && readSetPreview(record)) {
    const [child] = children;
    const line = lineOf(child?.message ? child : record, '原单张结果已恢复');
    return { ...merged, phase: child ? phaseOf(child) : 'generating', ...line };
  }
  if (children.length > 0) {
    const { changes, ...summary } = summariseSet(record, setMembers(record.id, records));
    return { spec, ...summary, ...merged };
  }
  const line = lineOf(record, '已恢复任务记录');
  return { results: ownResults(record), spec, ...merged, phase: phaseOf(record), ...line };
}

export interface ShownSetImage {
  url: string;
  number: number;
}

export const shownSetImages = (results: SetItemResults): ShownSetImage[] =>
  Object.entries(results).flatMap(([number, { url }]) => (url ? [{ url, number: Number(number) }] : []));

export const setErrorLines = (results: SetItemResults): string[] =>
  Object.entries(results).flatMap(([number, { error }]) => {
    const prefix = `第 ${number} 张：`;
    return error ? [error.startsWith(prefix) ? error : prefix + error] : [];
  });
