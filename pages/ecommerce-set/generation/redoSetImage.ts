import { failureMessage } from '../../../contracts/errors/failureMessage';
import { cardState } from '../../tasks/cards/cardState';
import { byAge } from '../../tasks/records/byAge';
import type { GenerationTask } from '../../tasks/records/GenerationTask';
import { recordMessage } from '../../tasks/records/recordMessage';
import { replayRefusal } from '../../tasks/replay/canReplayTask';
import { replayTask } from '../../tasks/replay/replayTask';
import { readSetPreview, setGroupOf } from '../records/setPreview';
import {
  childrenOf,
  failureTextOf,
  hasEnded,
  imageNumberOf,
  parentIdOf,
  setIdOf,
} from '../records/setRecords';
import { isAnalysing } from '../requests/EcommerceSetPendingRequest';
import type { SetDesigner } from '../state/SetDesigner';
import type { SetDesignerState } from '../state/SetDesignerState';
import { asksForImageOf, hasPromptOf, productPhotoOf } from '../state/setDraft';

const IN_PROGRESS = '这张图片正在处理，结果会自动更新';
const NO_SOURCE = '原任务缺少这张图的独立生成参数，无法一键重新生成';
const INCOMPLETE_SOURCE = '原任务缺少完整的独立生成参数，无法一键重新生成';
const MADE_AGAIN = '这张图片已重新生成，新图片在任务历史中';

/** Waiting doesn't help with these, so the row shows them. */
export const isLastingRedoReason = (reason: string): boolean =>
  [NO_SOURCE, INCOMPLETE_SOURCE, MADE_AGAIN].includes(reason);

function currentSetGroup({ records, currentSetId }: SetDesignerState): string {
  const current = records.find(({ id }) => id === currentSetId);
  return current ? setGroupOf(current, records) : currentSetId;
}

const redoKey = (state: SetDesignerState, index: number): string => `${currentSetGroup(state)}:${index}`;

export const isRedoing = (state: SetDesignerState, index: number): boolean =>
  state.redoing.includes(redoKey(state, index));

function redoSourceRecord(state: SetDesignerState, index: number): GenerationTask | undefined {
  const { records, currentSetId, results } = state;
  const current = records.find(({ id }) => id === currentSetId);
  if (!current) return undefined;
  const requests = records.filter(({ regenerateRequest }) => regenerateRequest);
  const taskId = results[index]?.taskId;
  const group = currentSetGroup(state);
  // A request that failed before it had a task is the last one for its image.
  const [newest] = childrenOf(parentIdOf(current) || current.id, requests)
    .filter((child) => imageNumberOf(child) === index)
    .toSorted(byAge);
  return (
    requests.find((record) => taskId && record.taskId === taskId && setGroupOf(record, records) === group) ??
    newest ??
    requests.find((record) => record === current && (imageNumberOf(record) || 1) === index)
  );
}

function hasOpenStoredRedo(state: SetDesignerState, index: number): boolean {
  const { records } = state;
  return records.some(
    (record) =>
      readSetPreview(record)?.index === index &&
      setGroupOf(record, records) === currentSetGroup(state) &&
      !childrenOf(record.id, records).every(hasEnded),
  );
}

/**
 * A row beside the request of its image: the same, the same prompt with other photos or settings, a new prompt that was
 * typed since the order, or one that belongs to another set, while an earlier set or the one of the last product is
 * shown.
 */
export type RowPrompt = 'same' | 'settings' | 'new' | 'other';

export function rowPromptOf(state: SetDesignerState, index: number): RowPrompt {
  const { records, currentSetId, lastOrder } = state;
  const current = records.find(({ id }) => id === currentSetId);
  const source = redoSourceRecord(state, index);
  if (!current || !source) return 'same';
  if (hasPromptOf(state, index, source)) return asksForImageOf(state, index, source) ? 'same' : 'settings';
  const isOfSet =
    (setIdOf(current, records) || current.id) === lastOrder?.setId &&
    lastOrder.photo === productPhotoOf(state);
  return isOfSet ? 'new' : 'other';
}

const replaysOf = (source: GenerationTask, records: readonly GenerationTask[]) =>
  records.filter(({ details }) => details?.replaySourceTaskId === source.id);

/** Why this image can't be redone now; empty when it can. */
export function redoBlockReason(state: SetDesignerState, index: number): string {
  if (isAnalysing(state.pending)) return '商品图正在分析，请等待分析完成';
  const status = state.results[index]?.status;
  const isOpen = status === 'running' || status === 'queued';
  if (isOpen || isRedoing(state, index) || hasOpenStoredRedo(state, index)) return IN_PROGRESS;
  const source = redoSourceRecord(state, index);
  if (!source) return NO_SOURCE;
  const refusal = replayRefusal(source, state.records);
  if (!refusal) return '';
  if (refusal === 'made') return MADE_AGAIN;
  return refusal === 'incomplete' ? INCOMPLETE_SOURCE : IN_PROGRESS;
}

/** Sends the stored request of one image again. The set keeps its image; the new one is a record of its own. */
export async function redoSetImage(designer: SetDesigner, index: number): Promise<void> {
  const { state } = designer;
  if (!designer.isSignedIn) return;
  const source = redoSourceRecord(state, index);
  const reason = redoBlockReason(state, index);
  if (reason || !source) return designer.say(reason);

  const key = redoKey(state, index);
  const kept = state.results[index]?.url ? '，原图已保留' : '';
  const earlier = new Set(state.records.map(({ id }) => id));
  designer.set({ redoing: [...state.redoing, key] });
  designer.say(`第 ${index} 张已按原任务参数提交单张重做${kept}；新结果会出现在任务历史`, 'generating');
  try {
    await replayTask(source, designer.api, designer.session);
    // It also resolves when the task has failed, or its image could not be saved.
    const replay = replaysOf(source, designer.state.records).find(({ id }) => !earlier.has(id));
    const step = replay && cardState(replay).step;
    if (step !== 'done')
      designer.say(
        {
          text: replay ? failureTextOf(replay) : '生成失败',
          tone: 'error',
          reason: replay && recordMessage(replay).reason,
        },
        step === 'unsaved' ? 'save_failed' : 'generation_failed',
      );
    else designer.say(`第 ${index} 张重做已完成${kept}；新结果可在任务历史查看`, 'all_success');
  } catch (error) {
    const isOpen = replaysOf(source, designer.state.records).some((replay) => !hasEnded(replay));
    const message = failureMessage(error);
    designer.say(message, isOpen || message.reason === 'repeated' ? state.phase : 'generation_failed');
  }
  designer.set({ redoing: designer.state.redoing.filter((other) => other !== key) });
}
