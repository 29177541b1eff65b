import { compactPointText, sumPointsExact } from '../../../contracts/values/points';
import { type CardStep, cardState } from '../../tasks/cards/cardState';
import { byAge } from '../../tasks/records/byAge';
import type { GenerationTask } from '../../tasks/records/GenerationTask';
import { patchGenerationTask } from '../../tasks/records/generationTaskStore';
import { asRecorded, recordMessage } from '../../tasks/records/recordMessage';
import { isAt, SET_SAVE } from '../../tasks/records/requestStage';
import type { MessageReason } from '../../ui/Tone';
import type { EcommerceSetItemResult, SetItemResults } from '../replies/mapSetItemResults';
import type { DesignerPhase } from '../state/designerPhase';
import {
  failureTextOf,
  hasEnded,
  hasSaveFailed,
  imageNumberOf,
  imagesToSave,
  isQueuedChild,
  SET_UNSAVED_MESSAGE,
  setChildResult,
} from './setRecords';

interface SetSummary {
  /** The parent's fields. None while nothing has happened yet: it keeps its first words. */
  changes: Partial<GenerationTask>;
  results: SetItemResults;
  phase: DesignerPhase;
  statusLine: string;
  statusReason?: MessageReason;
}

const LEGACY_ROUTE = {
  submitting: '正在提交',
  progress: (share: number) => 40 + Math.round(55 * share),
  failedMessage: (failed: number) => `${failed} 张失败，已保留成功图片`,
  failedLine: (failed: number) => `${failed} 张生成失败；成功图片已保留`,
};

const v2Failure = (failed: number) => `${failed} 张失败，成功图片已保留`;
const V2_ROUTE = {
  submitting: '逐张校验费用并提交',
  progress: (share: number) => 30 + Math.round(65 * share),
  failedMessage: v2Failure,
  failedLine: v2Failure,
};

const OUTCOME_STATUS = {
  all_success: '已完成',
  save_failed: '保存失败',
  partial_success: '部分成功',
  generation_failed: '生成失败',
} as const;

interface Slot {
  /** From 0. */
  position: number;
  child?: GenerationTask;
  /** None while the image waits for the user, and when it was deleted without a result. */
  result?: EcommerceSetItemResult;
  original?: string;
  isFinished: boolean;
  isUnsaved: boolean;
}

/** The parent remembers the image of a child that was deleted or has aged out of the list. */
function rememberedSlot(parent: GenerationTask, position: number): Slot {
  const place = parent.generationResultIndexes?.indexOf(position) ?? -1;
  const url = parent.resultImages?.[place];
  return {
    position,
    result: url ? { status: 'succeeded', url } : undefined,
    original: imagesToSave(parent)[place],
    isFinished: true,
    isUnsaved: hasSaveFailed(parent) && url !== undefined && url === imagesToSave(parent)[place],
  };
}

const NEVER_SENT: readonly CardStep[] = ['waiting', 'cancelled'];

/**
 * Of the requests for one image, the one that the set shows: the last that was ordered, or a redo of it. `again` is the
 * last order while it has no picture and an earlier one has, as after a changed prompt.
 */
function shownRequest(members: readonly GenerationTask[]): {
  child?: GenerationTask;
  again?: GenerationTask;
} {
  const isRedo = ({ details }: GenerationTask) => Boolean(details?.replaySourceTaskId);
  const newest = members.toSorted(byAge);
  const requests = [...newest.filter((request) => !isRedo(request)), ...newest.filter(isRedo)];
  const made = requests.filter((request) => setChildResult(request).url);
  const last = requests.find((request) => !NEVER_SENT.includes(cardState(request).step));
  const child = made.find(({ details }) => !last || details?.pictureKey === last.details?.pictureKey);
  if (child) return { child };
  if (made.length > 0) return { child: made[0], again: last };
  return { child: requests.find((request) => !hasEnded(request)) ?? newest[0] };
}

function slotsOf(parent: GenerationTask, members: readonly GenerationTask[]): Slot[] {
  const count = Number(parent.outputCount) || members.length;
  // The child of a stored redo carries its number within the original set.
  const isNumbered = members.every((member) => imageNumberOf(member) >= 1 && imageNumberOf(member) <= count);
  return Array.from({ length: count }, (_, position) => {
    const ofImage = isNumbered
      ? members.filter((member) => imageNumberOf(member) === position + 1)
      : members.slice(position, position + 1);
    const { child, again } = shownRequest(ofImage);
    if (!child) return rememberedSlot(parent, position);
    const result = cardState(child).step === 'waiting' ? undefined : setChildResult(child);
    return {
      position,
      child,
      result: again ? { ...setChildResult(again), url: result?.url } : result,
      original: imagesToSave(child)[0],
      isFinished: hasEnded(again ?? child),
      isUnsaved: hasSaveFailed(child),
    };
  });
}

/** The requests whose images the set shows, given its `setMembers`. */
export const shownRequests = (parent: GenerationTask, members: readonly GenerationTask[]): GenerationTask[] =>
  slotsOf(parent, members).flatMap(({ child }) => child ?? []);

function outcomeOf(made: number, failed: number, isUnsaved: boolean): keyof typeof OUTCOME_STATUS {
  if (failed === 0) return isUnsaved ? 'save_failed' : 'all_success';
  return made > 0 ? 'partial_success' : 'generation_failed';
}

/** Why a set has no image: the reason that its children share, or their number. */
function wholeFailure(
  children: readonly GenerationTask[],
): Pick<GenerationTask, 'message' | 'reason'> | null {
  const [first] = children;
  if (!first) return null;
  const text = failureTextOf(first);
  const isShared = first.message && children.every((child) => failureTextOf(child) === text);
  return isShared
    ? asRecorded({ ...recordMessage(first), text })
    : { message: `${children.length} 张生成失败`, reason: 'other' };
}

/** With the reason, such as a full disk, unless the child says no more than the set. */
function unsavedText(child: GenerationTask | undefined): string {
  const text = child ? recordMessage(child).text : '';
  return text && text !== SET_UNSAVED_MESSAGE ? `图片已生成，预览已保留；${text}` : SET_UNSAVED_MESSAGE;
}

/** What a set's parent and the screen say, given its `setMembers`. */
export function summariseSet(parent: GenerationTask, members: readonly GenerationTask[]): SetSummary {
  const route = members.some(({ generationRoute }) => generationRoute === 'v2') ? V2_ROUTE : LEGACY_ROUTE;
  const slots = slotsOf(parent, members);
  const children = slots.flatMap(({ child }) => child ?? []);
  const results = Object.fromEntries(
    slots.flatMap(({ position, result }) => (result ? [[position + 1, result]] : [])),
  );
  if (children.every(isQueuedChild)) {
    return { changes: {}, results, phase: 'submitting', statusLine: route.submitting };
  }

  // An image without a request was made before, by one that has expired, or its request was deleted.
  const made = slots.filter(({ result }) => result?.url);
  const open = slots.filter(({ isFinished }) => !isFinished);
  const points = sumPointsExact(members.map(({ chargedPoints }) => chargedPoints));
  const facts = {
    resultImages: made.flatMap(({ result }) => result?.url ?? []),
    generationOriginalResultImages: made.flatMap(({ original }) => original ?? []),
    generationResultIndexes: made.map(({ position }) => position),
    ...(points !== null && { chargedPoints: compactPointText(points) }),
  };

  if (open.length > 0) {
    const finished = slots.length - open.length;
    const progress = route.progress(finished / slots.length);
    // The others wait for the user.
    const isRunning = open.some(({ result }) => result);
    const images = slots.filter(({ child, result }) => !child || result?.status === 'succeeded');
    const message = isRunning
      ? `生成中，已完成 ${images.length}/${slots.length} 张`
      : `还有 ${open.length} 张尚未提交，没有扣点`;
    return {
      changes: { ...facts, status: isRunning ? '生成中' : '待确认报价', progress, message },
      results,
      phase: isRunning ? 'generating' : 'idle',
      statusLine: message,
    };
  }

  const failed = slots.filter(({ child, result }) => child && (!result?.url || result.error)).length;
  const isUnsaved = slots.some((slot) => slot.isUnsaved);
  const phase = outcomeOf(made.length, failed, isUnsaved);
  const say = (failure: (failed: number) => string) => {
    if (isUnsaved) return unsavedText(children.find(hasSaveFailed));
    return failed > 0 ? failure(failed) : '全部生成完成';
  };
  const failure = made.length === 0 ? wholeFailure(children) : null;
  const isCancelled = failure !== null && children.every((child) => isAt(child, 'cancelled'));
  const details = { ...parent.details, ...(made.length > 0 && SET_SAVE[isUnsaved ? 'unsaved' : 'saved']) };
  return {
    changes: {
      ...facts,
      status: isCancelled ? '已取消生成' : OUTCOME_STATUS[phase],
      progress: 100,
      message: say(route.failedMessage),
      ...failure,
      details,
    },
    results,
    phase,
    statusLine: failure?.message ?? say(route.failedLine),
    statusReason: failure?.reason,
  };
}

/** The store drops an empty list of images, so empty and absent compare as equal. */
const comparable = (value: unknown): string => JSON.stringify(value ?? []);

/**
 * Writes only when something differs, so that the store's change event doesn't loop. False when the parent couldn't be
 * written.
 */
export function refreshSetParentSummary(parent: GenerationTask, members: readonly GenerationTask[]): boolean {
  const { changes } = summariseSet(parent, members);
  const fields = Object.keys(changes) as (keyof GenerationTask)[];
  const isCurrent = fields.every((field) => comparable(changes[field]) === comparable(parent[field]));
  return isCurrent || patchGenerationTask(parent.id, changes);
}
