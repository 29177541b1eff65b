import { isAfterPress } from '../../base/pressSeries';
import { type GenerationTask, isUnsaved } from '../records/GenerationTask';
import { lookupNote } from '../records/lostRequests';
import { type PictureState, pictureStates } from '../records/pictureState';
import { isAt, type Repeating } from '../records/requestStage';
import { BEING_SAVED } from '../records/unansweredRequests';
import { asWaiting, isUnsent, type PendingImageRequest } from './PendingImageRequest';

/** What a press of a form with several pictures asks for. */
export interface OrderPlan {
  /** The state of each picture, in the order of the keys. */
  pictures: PictureState[];
  /** The keys of the pictures that will be paid for. */
  asked: string[];
  /** None of them is missing: they are paid for once more. */
  isAnew: boolean;
  /** The same, but only for those that are made and that the service hasn't given for a long time. */
  isLost: boolean;
  /** An earlier press has prepared all of them: they are only priced and sent. */
  isContinued: boolean;
  /** Nothing is asked for: whatever is missing is being made. */
  isUnderWay: boolean;
  /** Which pictures are left out or paid for although they exist, or why nothing is asked for if it isn't plain. */
  note: string;
  /**
   * The form is empty, as after a restart, and these requests of earlier presses were never sent. The press sends them
   * with `recoverPending`, whatever else is in the form.
   */
  left: readonly PendingImageRequest[];
}

/** The journal decides about the requests in it: with full storage, a card can be missing or out of date. */
export const allRequests = (
  journal: readonly PendingImageRequest[],
  cards: readonly GenerationTask[],
): GenerationTask[] => {
  const journalled = new Set(journal.map(({ id }) => id));
  return [
    ...journal.map(
      (entry): GenerationTask => (isUnsent(entry) ? { ...asWaiting(entry), status: '待确认报价' } : entry),
    ),
    ...cards.filter(({ id }) => !journalled.has(id)),
  ];
};

/** Two pictures with the same key are one. An empty key means that the form can't be ordered yet. */
function placesOfSingle(keys: readonly string[]): number[] {
  const seen = new Set<string>();
  return keys.flatMap((key, place) => {
    if (seen.has(key)) return [];
    if (key !== '') seen.add(key);
    return place;
  });
}

/** Of a form's pictures, one for each asked key. `keys` names the pictures, in the same order. */
export const picturesFor = <Picture>(
  asked: readonly string[],
  pictures: readonly Picture[],
  keys: readonly string[],
): Picture[] => {
  const wanted = new Set(asked);
  return placesOfSingle(keys)
    .filter((place) => wanted.has(keys[place] ?? ''))
    .flatMap((place) => pictures.slice(place, place + 1));
};

/**
 * A press asks for the pictures that are missing. When none is missing or under way, it asks for those anew that the
 * service doesn't give, else for all. `keys` name the form's pictures (`requestKey`), `journal` are the page's Vessa 3.5
 * requests and `cards` its `pageHistory`. `isEmpty`: the form has no photo, so it can only continue what was left.
 * `unit`: see `leftOutNote`.
 */
export function planOrder(
  keys: readonly string[],
  journal: readonly PendingImageRequest[],
  cards: readonly GenerationTask[],
  isEmpty = false,
  unit = PICTURES,
): OrderPlan {
  const requests = allRequests(journal, cards);
  const pictures = pictureStates(keys, requests);
  const unsent = journal.filter(isUnsent);
  if (isEmpty && unsent.length > 0)
    return {
      pictures,
      asked: [],
      isAnew: false,
      isLost: false,
      isContinued: true,
      isUnderWay: false,
      note: '',
      left: unsent,
    };
  const places = placesOfSingle(keys);
  const keysAt = (chosen: readonly number[]) => chosen.map((place) => keys[place] ?? '');
  const keysOf = (repeating: Repeating) =>
    keysAt(places.filter((place) => pictures[place]?.repeating === repeating));
  const missing = keysOf('anew');
  const isAnew = missing.length === 0 && !pictures.some(({ repeating }) => repeating === 'wait');
  const lost = isAnew ? keysOf('lost') : [];
  const isLost = lost.length > 0;
  const asked = isAnew && !isLost ? keysAt(places) : [...missing, ...lost];
  const prepared = new Set(unsent.map(({ details }) => details?.pictureKey));
  return {
    pictures,
    asked,
    isAnew,
    isLost,
    isContinued: asked.length > 0 && asked.every((key) => prepared.has(key)),
    isUnderWay: keys.length > 0 && asked.length === 0,
    note: isLost
      ? lostNote(asked.length < places.length, unit)
      : noteOf(isAnew ? places.flatMap((place) => pictures[place] ?? []) : pictures, asked.length, unit),
    left: [],
  };
}

const isUnsavedPicture = ({ repeating, task }: PictureState): boolean =>
  repeating === 'wait' && task !== undefined && isUnsaved(task);

function noteOf(pictures: readonly PictureState[], count: number, unit: string): string {
  const others = pictures.length - count;
  if (count === 0) {
    const lookups = pictures.flatMap(({ task }) => (task && lookupNote(task)) || []);
    return pictures.some(isUnsavedPicture) ? BEING_SAVED : (lookups[0] ?? '');
  }
  if (others > 0) return leftOutNote(count, others, unit);
  const countOf = (wanted: PictureState['repeating']) =>
    pictures.filter(({ repeating }) => repeating === wanted).length;
  const held = countOf('held');
  if (held > 0) return `其中 ${held} ${unit}已提交过，可在任务卡片中保存或核查；再次生成会重新扣点`;
  return countOf('made') > 0 ? madeBefore(unit) : '';
}

const PICTURES = '张';

/** `unit`: what the form orders, after its measure word, such as "条线路". Pictures have the measure word alone. */
export const leftOutNote = (count: number, others: number, unit = PICTURES): string =>
  `本次只生成 ${count} ${unit}，其余 ${others} ${unit.slice(0, 1)}不重复生成`;

const nounOf = (unit: string): string => unit.slice(1) || '图片';

const madeBefore = (unit: string): string => `${nounOf(unit)}已生成过，再次生成会重新扣点`;
export const MADE_BEFORE = madeBefore(PICTURES);

/** Said of pictures that can't be had at the moment, and are ordered again. */
export const lostNote = (isPart: boolean, unit = PICTURES): string =>
  isPart
    ? `部分${nounOf(unit)}已生成，但暂时无法保存；本次只重新生成这些${nounOf(unit)}，会重新扣点`
    : `${nounOf(unit)}已生成，但暂时无法保存；再次生成会重新扣点`;

/** For a form whose every press asks for another picture: what it says beforehand of the same order, if that is lost. */
export function lostOrderNote(
  key: string,
  journal: readonly PendingImageRequest[],
  cards: readonly GenerationTask[],
): string {
  const { isLost, note } = planOrder([key], journal, cards);
  return isLost ? note : '';
}

/** Why a press at the moment when the pictures are finished orders nothing. */
const justMade = (unit: string): string => `${nounOf(unit)}刚刚生成完成；再次生成会重新扣点，请停 3 秒再点`;
export const JUST_MADE = justMade(PICTURES);

/** Why `notUnderWay` leaves nothing of them: they are made, are being saved, or are under way. */
export function nothingAsked(
  asked: readonly string[],
  journal: readonly PendingImageRequest[],
  cards: readonly GenerationTask[],
  underWay: string,
  unit = PICTURES,
): string {
  const plan = planOrder(asked, journal, cards, false, unit);
  return plan.asked.length > 0 ? justMade(unit) : plan.note || underWay;
}

/** Whether it was finished when the user had already decided on this press. */
export const isJustMade = (task: GenerationTask): boolean =>
  isAt(task, 'saved') && isAfterPress(Date.parse(task.updatedAt ?? ''));

/** Whether a press of a form with these pictures would order nothing now. */
export function isPressRefused(
  keys: readonly string[],
  journal: readonly PendingImageRequest[],
  cards: readonly GenerationTask[],
): boolean {
  const { asked } = planOrder(keys, journal, cards);
  return notUnderWay(asked, journal, cards).length === 0;
}

/**
 * Of the asked pictures, those that nothing has begun to make since the form was rendered. None when one of them was
 * finished at this moment: the press meant to ask whether they are ready, and would pay for all of them anew.
 */
export function notUnderWay(
  asked: readonly string[],
  journal: readonly PendingImageRequest[],
  cards: readonly GenerationTask[],
): string[] {
  const requests = allRequests(journal, cards);
  const pictures = pictureStates(asked, requests);
  return pictures.some(({ task }) => task && isJustMade(task))
    ? []
    : asked.filter((_, place) => pictures[place]?.repeating !== 'wait');
}
