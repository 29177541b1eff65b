import { surroundings } from '../../../pages/base/surroundings';
import {
  type FormPlace,
  type KeysWith,
  orderToRepeat,
  pressesWith,
} from '../../../pages/forms/batch/lastPress';
import { pageHistory } from '../../../pages/tasks/records/generationTaskStore';
import { pictureStates } from '../../../pages/tasks/records/pictureState';
import { SimulatedStorage } from '../world/SimulatedStorage';

/** Full page storage may have refused the settings of a press, though its order was sent a moment later. */
export const mayHaveForgotten = (): boolean =>
  surroundings.storage instanceof SimulatedStorage && surroundings.storage.refusedAt > 0;

const hasCards = (place: FormPlace, keys: readonly string[]): boolean =>
  pictureStates(keys, pageHistory(...place)).some(({ task }) => task);

/**
 * The settings of the next press: the user takes over those with which the photos were last ordered. Without such an
 * order, the user enters some, but trusts the photos to bring them back once some of the pictures have been seen.
 */
export function takenSettings<Settings>(
  place: FormPlace,
  keysWith: KeysWith<Settings>,
  hasSeenSome: boolean,
  { first, entered }: Record<'first' | 'entered', Settings>,
): Settings {
  const order = orderToRepeat(pressesWith(place, keysWith), keysWith, pageHistory(...place));
  if (order) return order.settings;
  return hasSeenSome && (!mayHaveForgotten() || hasCards(place, keysWith(first))) ? first : entered;
}
