import type { BusinessMode } from '../../../contracts/values/businessMode';
import type { PageKey } from '../../../contracts/values/pages';
import { asArray, isPlainObject } from '../../../contracts/values/records';
import { currentAccountScope, scopedStorageKey } from '../../base/accountScope';
import { readStoredJson } from '../../base/readStoredJson';
import { holdReserve, writeWithReserve } from '../../base/storageReserve';
import { surroundings } from '../../base/surroundings';
import { isWritten } from '../../base/writeIfRoom';
import type { GenerationTask } from '../../tasks/records/GenerationTask';
import { pageHistory } from '../../tasks/records/generationTaskStore';
import { madePicturesSince } from '../../tasks/records/madePictures';
import { type PictureState, pictureStates } from '../../tasks/records/pictureState';
import { isAt, isPictureMissing } from '../../tasks/records/requestStage';
import { timesOf } from '../../tasks/records/taskTimes';

/**
 * Forms keep their settings only as long as the window lives. With the first settings again, every picture of an earlier
 * order would look new and be paid for twice, so each page stores the settings of its last presses.
 */

export const PRESSES_KEY = 'orvx.forms.presses.v1';
const MOST_PRESSES = 100;
const MOST_CHARACTERS = 50_000;
const PRESSES_KEPT_MS = 30 * 24 * 60 * 60_000;

export type FormPlace = readonly [PageKey, BusinessMode];

/** Names the pictures that the form would make of its photos, by their `requestKey`s. */
export type KeysWith<Settings> = (settings: Settings) => readonly string[];

/** Of a journal of presses: the last one first, but complete ones after the others. */
export interface StoredPress {
  at: number;
  /** What it has ordered, without what a later press has ordered anew. */
  keys: readonly string[];
  /** All of it was made when another press came. */
  isComplete: boolean;
  /** What a later press has ordered anew, while its own requests were never sent. */
  replaced?: readonly string[];
}

interface Press<Settings> extends StoredPress {
  settings: Settings;
}

const keyOf = ([page, businessMode]: FormPlace): string =>
  scopedStorageKey(`${PRESSES_KEY}:${businessMode}:${page}`);

export const readPresses = <Stored extends StoredPress>(key: string): Stored[] =>
  asArray(readStoredJson(key)).filter(
    (press): press is Stored =>
      isPlainObject(press) &&
      surroundings.now() - Number(press.at) < PRESSES_KEPT_MS &&
      Array.isArray(press.keys),
  );

/** Keeps as many as there is room for, and returns them. */
export function writePresses<Stored extends StoredPress>(key: string, presses: readonly Stored[]): Stored[] {
  const kept = presses
    .filter(({ keys, replaced = [] }) => keys.length + replaced.length > 0)
    .sort((a, b) => Number(a.isComplete) - Number(b.isComplete))
    .slice(0, MOST_PRESSES);
  while (kept.length > 1 && JSON.stringify(kept).length > MOST_CHARACTERS) kept.pop();
  writeWithReserve(() => isWritten(key, JSON.stringify(kept)));
  return kept;
}

/** A press counts only as long as all that it has made is known. */
const pressesOf = <Settings>(place: FormPlace): Press<Settings>[] =>
  readPresses<Press<Settings>>(keyOf(place)).filter(({ at }) => at > madePicturesSince());

/**
 * False also for a picture of an earlier sign-in that came after this one began: who chooses the photos again a moment
 * later still thinks of the order as unfinished.
 */
function isKnownAsMade({ repeating, task }: PictureState): boolean {
  if (repeating !== 'made' || !task) return false;
  const { ordered, updated } = timesOf(task);
  const { since } = currentAccountScope();
  return !(ordered < since && updated >= since);
}

/** Of `pressesWith`, also while a picture that was ordered with the same settings is missing. */
export const isUnfinished = (
  { keys, shown = [] }: StoredPress & { shown?: readonly string[] },
  history: readonly GenerationTask[],
): boolean => !pictureStates([...keys, ...shown], history).every(isKnownAsMade);

/**
 * Call at each press, before anything is sent. From then on the photos belong to this order, also if it is refused.
 * `settings` must survive JSON. `parts` are those that say which pictures are made of a photo: pictures that this press
 * doesn't ask for stay with their earlier order. `unsentWith` names those of them that this press replaces all the same if
 * they were never sent. Returns the time of the press, and for `whileReplacing` the pictures of earlier orders in whose
 * place it comes, and that were never sent.
 */
export function rememberPress<Settings extends object>(
  place: FormPlace,
  settings: Settings,
  keysWith: KeysWith<Settings>,
  parts: readonly (keyof Settings)[] = [],
  unsentWith: KeysWith<Settings> = () => [],
): { at: number; replaced: string[] } {
  // Making room can forget complete orders, so it comes before they are read.
  holdReserve();
  const history = pageHistory(...place);
  const unsent = new Set(
    history.flatMap((task) => (isAt(task, 'waiting') && task.details?.pictureKey) || []),
  );
  const keys = keysWith(settings).filter((key) => key !== '');
  for (const key of keys) unsent.delete(key);
  const asked = Object.fromEntries(parts.map((field) => [field, settings[field]]));
  const replaced: string[] = [];
  const earlier = pressesOf<Settings>(place).map((press) => {
    const unsentAnew = unsentWith(press.settings).filter((key) => unsent.has(key));
    const anew = new Set([...keysWith({ ...press.settings, ...asked }), ...unsentAnew]);
    const left = press.keys.filter((key) => !anew.has(key));
    // Also what was replaced by an order that couldn't be stored.
    const waiting = [...press.keys, ...(press.replaced ?? [])].filter(
      (key) => unsent.has(key) && !left.includes(key),
    );
    replaced.push(...waiting.filter((key) => anew.has(key)));
    const next = { ...press, keys: left, replaced: waiting };
    return { ...next, isComplete: !isUnfinished(next, history) };
  });
  const at = surroundings.now();
  writePresses(keyOf(place), [{ at, settings, keys, isComplete: false }, ...earlier]);
  return { at, replaced };
}

/**
 * The earlier orders of the form's photos. `shown` are those of the form's pictures that were ordered with the settings,
 * in this press or in others: a photo that has failed alone since still belongs to the rest of its order.
 */
export function pressesWith<Settings>(place: FormPlace, keysWith: KeysWith<Settings>) {
  const presses = pressesOf<Settings>(place);
  const ordered = new Set(presses.flatMap(({ keys }) => keys));
  return presses.flatMap((press) => {
    const pictures = keysWith(press.settings);
    const own = new Set(press.keys);
    if (!pictures.some((key) => own.has(key))) return [];
    const shown = pictures.filter((key) => ordered.has(key));
    return { ...press, shown, isOfHalf: isOfHalf(shown, pictures) };
  });
}

/** Old settings are for old photos: a form takes over by itself only those of at least half of its pictures. */
export const isOfHalf = (ordered: readonly string[], pictures: readonly string[]): boolean =>
  ordered.length >= pictures.length / 2;

/** How many of the pictures exist or are being made. */
export const countOrdered = (keys: readonly string[], history: readonly GenerationTask[]): number =>
  pictureStates(keys, history).filter(({ repeating }) => repeating !== 'anew').length;

/** Whether some of the pictures have failed, can't be had, or were never ordered. */
export const lacksSome = (keys: readonly string[], history: readonly GenerationTask[]): boolean =>
  pictureStates(keys, history).some(({ repeating }) => isPictureMissing(repeating));

/**
 * Of several orders, the one whose settings a form needs: that of most photos, which other settings tried on some of them
 * don't hide. An unfinished order that `goesOn` comes first if it has as many, or at least half of the form's pictures:
 * all of the photos can have fewer pictures than in another order.
 */
export function orderOfMost<Order extends { shown: readonly string[]; isOfHalf: boolean }>(
  orders: readonly Order[],
  goesOn: (order: Order) => boolean,
): Order | undefined {
  const sorted = orders.toSorted((a, b) => b.shown.length - a.shown.length);
  const [first] = sorted;
  const isOfMost = ({ shown }: Order) => shown.length === first?.shown.length;
  return sorted.find((order) => (isOfMost(order) || order.isOfHalf) && goesOn(order)) ?? first;
}

/** The same of `pressesWith`. */
export const orderToRepeat = <Settings>(
  presses: ReturnType<typeof pressesWith<Settings>>,
  keysWith: KeysWith<Settings>,
  history: readonly GenerationTask[],
) =>
  orderOfMost(
    presses,
    (press) => isUnfinished(press, history) && countOrdered(keysWith(press.settings), history) > 0,
  );
