import { type FormPlace, type KeysWith, unfinishedPresses } from '../../../pages/forms/batch/lastPress';

/**
 * The settings of the next press: the user takes over those of the unfinished order of the photos. Without one, the
 * user enters some, but trusts the photos to bring them back once some of the pictures have been seen.
 */
export const takenSettings = <Settings>(
  place: FormPlace,
  keysWith: KeysWith<Settings>,
  hasSeenSome: boolean,
  { first, entered }: Record<'first' | 'entered', Settings>,
): Settings => unfinishedPresses(place, keysWith)[0]?.settings ?? (hasSeenSome ? first : entered);
