import type { BusinessMode } from '../../../contracts/values/businessMode';
import type { PageKey } from '../../../contracts/values/pages';
import { asArray, isPlainObject } from '../../../contracts/values/records';
import { currentAccountScope, scopedStorageKey } from '../../base/accountScope';
import { readStoredJson } from '../../base/readStoredJson';
import { writeWithReserve } from '../../base/storageReserve';
import { surroundings } from '../../base/surroundings';
import { writeIfRoom } from '../../base/writeIfRoom';
import type { GenerationTask } from '../../tasks/records/GenerationTask';
import { pageHistory } from '../../tasks/records/generationTaskStore';
import { madePicturesSince } from '../../tasks/records/madePictures';
import { type PictureState, pictureStates } from '../../tasks/records/pictureState';
import { timesOf } from '../../tasks/records/taskTimes';

/**
 * Forms keep their settings only as long as the window lives. With the first settings again, every picture of an
 * unfinished order would look new and be paid for twice, so each page stores the settings of its last presses.
 */

const KEY = 'orvx.forms.presses.v1';
const MOST_PRESSES = 20;
const MOST_CHARACTERS = 50_000;
const PRESSES_KEPT_MS = 30 * 24 * 60 * 60_000;

export type FormPlace = readonly [PageKey, BusinessMode];

/** Names the pictures that the form would make of its photos, by their `requestKey`s. */
export type KeysWith<Settings> = (settings: Settings) => readonly string[];

/** Of a journal of presses, the last one first. */
export interface StoredPress {
  at: number;
  /** What it has ordered, without what a later press has ordered anew. */
  keys: readonly string[];
}

interface Press<Settings> extends StoredPress {
  settings: Settings;
}

const keyOf = ([page, businessMode]: FormPlace): string => scopedStorageKey(`${KEY}:${businessMode}:${page}`);

export const readPresses = <Stored extends StoredPress>(key: string): Stored[] =>
  asArray(readStoredJson(key)).filter(
    (press): press is Stored =>
      isPlainObject(press) &&
      surroundings.now() - Number(press.at) < PRESSES_KEPT_MS &&
      Array.isArray(press.keys),
  );

/** Keeps as many as there is room for, and returns them. */
export function writePresses<Stored extends StoredPress>(key: string, presses: readonly Stored[]): Stored[] {
  const kept = presses.slice(0, MOST_PRESSES);
  while (kept.length > 1 && JSON.stringify(kept).length > MOST_CHARACTERS) kept.pop();
  writeWithReserve(() => writeIfRoom(key, JSON.stringify(kept)));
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

const isUnfinished = ({ keys }: Press<unknown>, history: readonly GenerationTask[]): boolean =>
  !pictureStates(keys, history).every(isKnownAsMade);

/**
 * Call at each press, before anything is sent. From then on the photos belong to this order, also if it is refused.
 * `settings` must survive JSON. `parts` are those that say which pictures are made of a photo: pictures that this press
 * doesn't ask for stay with their earlier order.
 */
export function rememberPress<Settings extends object>(
  place: FormPlace,
  settings: Settings,
  keysWith: KeysWith<Settings>,
  parts: readonly (keyof Settings)[] = [],
): void {
  const history = pageHistory(...place);
  const asked = Object.fromEntries(parts.map((field) => [field, settings[field]]));
  const earlier = pressesOf<Settings>(place).flatMap((press) => {
    const anew = new Set(keysWith({ ...press.settings, ...asked }));
    const left = { ...press, keys: press.keys.filter((key) => !anew.has(key)) };
    return isUnfinished(left, history) ? left : [];
  });
  const keys = keysWith(settings).filter((key) => key !== '');
  writePresses(keyOf(place), [{ at: surroundings.now(), settings, keys }, ...earlier]);
}

/** The unfinished orders that have one of the form's photos, the last one first. */
export function unfinishedPresses<Settings>(
  place: FormPlace,
  keysWith: KeysWith<Settings>,
  history: readonly GenerationTask[] = pageHistory(...place),
): Press<Settings>[] {
  const isOfForm = ({ settings, keys }: Press<Settings>) => {
    const ordered = new Set(keys);
    return keysWith(settings).some((key) => ordered.has(key));
  };
  return pressesOf<Settings>(place).filter((press) => isOfForm(press) && isUnfinished(press, history));
}
