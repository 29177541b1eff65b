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

/** The last order's settings that each form had. A field with another value was changed by the user since. */
const knownSettings = pageWide(() => new Map<string, { settings: object; signIn: AccountScope }>());

function noteSettings(place: FormPlace, settings: object): void {
  const earlier = knownSettings().get(keyOf(place))?.settings;
  // Each kind of a form has settings of its own.
  knownSettings().set(keyOf(place), { settings: { ...earlier, ...settings }, signIn: currentAccountScope() });
}

/** Call at each press, before anything is sent. `settings` must survive JSON. */
export function rememberPress(place: FormPlace, settings: object, keys: readonly string[]): void {
  noteSettings(place, settings);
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
 * when photos are chosen; `keysOf` names the pictures that the form would make with these settings. `now` leaves out
 * what the user can't have changed. Undefined when nothing has to change; when the user has already chosen something
 * else, which is a field that equals neither its known value nor that of the order; and when the pictures were ordered
 * again since, with the settings of now.
 */
export function unfinishedSettings<Settings extends object>(
  place: FormPlace,
  { first, now }: { first: Settings; now: Partial<Settings> },
  keysOf: (settings: Settings) => readonly string[],
): Settings | undefined {
  const history = pageHistory(...place);
  const fields = Object.keys(first) as (keyof Settings)[];
  const settingsOf = (press: Press): Settings => ({ ...first, ...press.settings });
  const present: Settings = { ...first, ...now };
  const isPresent = (settings: Settings) =>
    fields.every((field) => isSameJson(present[field], settings[field]));
  const last = knownSettings().get(keyOf(place));
  const known: Settings = { ...first, ...last?.settings };
  const isNewForm = last?.signIn !== currentAccountScope();
  const presses = readPresses(place).filter((press) =>
    keysOf(settingsOf(press)).some((key) => key !== '' && press.keys.includes(key)),
  );
  // Another photo has joined those of an order, or the last press couldn't even upload them.
  if (!isNewForm && presses.some((press) => isPresent(settingsOf(press)))) {
    noteSettings(place, present);
    return undefined;
  }
  /** Not set back by the user. */
  const isStillFirst = (field: keyof Settings) =>
    isSameJson(now[field], first[field]) && (isNewForm || isSameJson(known[field], first[field]));
  const isUntouched = (settings: Settings) =>
    [known, settings].some((given) =>
      fields.every((field) => !(field in now) || isStillFirst(field) || isSameJson(now[field], given[field])),
    );
  const unfinished = presses.find((press) => isUnfinished(press, history) && isUntouched(settingsOf(press)));
  const settings = unfinished && settingsOf(unfinished);
  if (!settings) return undefined;
  const orderedWith = (chosen: Settings) =>
    Math.max(
      0,
      ...pictureStates(keysOf(chosen), history).map(({ task }) => (task ? timesOf(task).created : 0)),
    );
  if (orderedWith(present) > orderedWith(settings)) return undefined;
  noteSettings(place, settings);
  return isPresent(settings) ? undefined : settings;
}
