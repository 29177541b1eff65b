import type { BusinessMode } from '../../../contracts/values/businessMode';
import type { PageKey } from '../../../contracts/values/pages';
import { asArray, isPlainObject, isSameJson } from '../../../contracts/values/records';
import { type AccountScope, currentAccountScope, scopedStorageKey } from '../../base/accountScope';
import { readStoredJson } from '../../base/readStoredJson';
import { pageWide } from '../../base/surroundings';
import { writeIfRoom } from '../../base/writeIfRoom';
import type { GenerationTask } from '../../tasks/records/GenerationTask';
import { pageHistory } from '../../tasks/records/generationTaskStore';
import { type PictureState, pictureStates } from '../../tasks/records/pictureState';
import { timesOf } from '../../tasks/records/taskTimes';
import type { Message } from '../../ui/Tone';

/**
 * Forms keep their settings only as long as the window lives. With the first settings again, every picture of an
 * unfinished order would look new and be paid for twice, so each page stores the settings of its last presses.
 */

const KEY = 'orvx.forms.presses.v1';
const MOST_PRESSES = 5;
const MOST_CHARACTERS = 50_000;

type FormPlace = readonly [PageKey, BusinessMode];

interface Press {
  settings: object;
  /** The `requestKey`s of all pictures in the form. */
  keys: readonly string[];
}

const keyOf = ([page, businessMode]: FormPlace): string => scopedStorageKey(`${KEY}:${businessMode}:${page}`);

const isPress = (press: unknown): press is Press =>
  isPlainObject(press) && isPlainObject(press.settings) && Array.isArray(press.keys);

/** The last one first. */
const readPresses = (place: FormPlace): Press[] => asArray(readStoredJson(keyOf(place))).filter(isPress);

/**
 * False also for a picture of an earlier sign-in that came after this one began: who chooses the photos again a moment
 * later still thinks of the order as unfinished.
 */
function isKnownAsMade({ repeating, task }: PictureState): boolean {
  if (repeating !== 'made' || !task) return false;
  const { created, updated } = timesOf(task);
  const { since } = currentAccountScope();
  return !(created < since && updated >= since);
}

/** One of its pictures is made or under way, and not all are made. */
function isUnfinished({ keys }: Press, history: readonly GenerationTask[]): boolean {
  const pictures = pictureStates(keys, history);
  return pictures.some(({ repeating }) => repeating !== 'anew') && !pictures.every(isKnownAsMade);
}

/** What is known of a form since its account signed in. */
interface FormMemory {
  signIn: AccountScope;
  /** The settings of the order that it showed last. */
  ordered?: Record<string, unknown>;
  /** What the user has entered since. It no longer counts once the form has changed it. */
  entered: Record<string, unknown>;
}

const memories = pageWide(() => new Map<string, FormMemory>());

function memoryOf(place: FormPlace): FormMemory {
  const signIn = currentAccountScope();
  const known = memories().get(keyOf(place));
  if (known?.signIn === signIn) return known;
  const memory: FormMemory = { signIn, entered: {} };
  memories().set(keyOf(place), memory);
  return memory;
}

/** The form has the settings of an order. Each kind of a form has settings of its own. */
function noteOrdered(place: FormPlace, settings: object): void {
  const memory = memoryOf(place);
  memory.ordered = { ...memory.ordered, ...settings };
  for (const field of Object.keys(settings)) delete memory.entered[field];
}

/** Call with each setting that the user changes, but not with those that the form itself changes along with it. */
export function noteEntered(place: FormPlace, settings: object): void {
  Object.assign(memoryOf(place).entered, settings);
}

/** Call at each press, before anything is sent. `settings` must survive JSON. */
export function rememberPress(place: FormPlace, settings: object, keys: readonly string[]): void {
  noteOrdered(place, settings);
  const history = pageHistory(...place);
  const named = new Set(keys);
  const isContained = (press: Press) => press.keys.every((key) => named.has(key));
  const earlier = readPresses(place).filter((press) => !isContained(press) && isUnfinished(press, history));
  const presses = [{ settings, keys }, ...earlier].slice(0, MOST_PRESSES);
  while (presses.length > 1 && JSON.stringify(presses).length > MOST_CHARACTERS) presses.pop();
  writeIfRoom(keyOf(place), JSON.stringify(presses));
}

/** Say this when a form has taken over the settings. */
export const SETTINGS_RESTORED: Message = { text: '已恢复上次未完成时的设置', tone: 'neutral' };

/**
 * The settings with which the pictures of a form were last ordered, if that order has begun and isn't complete. Call
 * when photos are chosen; `keysOf` names the pictures that the form would make with some settings, and `now` are its
 * present ones. What the user has entered since the last order stays. Undefined when nothing has to change, and when
 * the order has no picture with what was entered.
 */
export function unfinishedSettings<Settings extends object>(
  place: FormPlace,
  now: Settings,
  keysOf: (settings: Settings) => readonly string[],
): Settings | undefined {
  const history = pageHistory(...place);
  const { ordered, entered } = memoryOf(place);
  // A text that was typed into a new form and deleted again says nothing.
  const kept = Object.fromEntries(
    Object.entries(now).filter(
      ([field, value]) =>
        field in entered && isSameJson(value, entered[field]) && !isSameJson(value, ordered?.[field] ?? ''),
    ),
  );
  const orderedWith = (press: Press): Settings => ({ ...now, ...press.settings });
  const isOf = (press: Press, settings: Settings) =>
    keysOf(settings).some((key) => key !== '' && press.keys.includes(key));
  const presses = readPresses(place).filter((press) => isOf(press, orderedWith(press)));
  const last =
    // Another photo has joined those of an order, or the last press couldn't even upload them.
    (ordered && presses.find((press) => isSameJson({ ...orderedWith(press), ...kept }, now))) ??
    presses.find((press) => isUnfinished(press, history));
  const settings = last && { ...orderedWith(last), ...kept };
  if (!settings || !isOf(last, settings)) return undefined;
  // A list that has rows takes only rows over.
  noteOrdered(place, Object.fromEntries(Object.entries(orderedWith(last)).filter(([field]) => field in now)));
  noteEntered(place, kept);
  return isSameJson(settings, now) ? undefined : settings;
}
