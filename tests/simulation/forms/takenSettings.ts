import { type FormPlace, type KeysWith, unfinishedSettings } from '../../../pages/forms/batch/lastPress';

/**
 * The settings of the next press: the user takes over those of the unfinished order of the photos. Without one, the
 * user enters some, but trusts the photos to bring them back once some of the pictures have been seen.
 */
export const takenSettings = <Settings>(
  place: FormPlace,
  keysWith: KeysWith<Settings>,
  hasSeenSome: boolean,
  { first, entered }: Record<'first' | 'entered', Settings>,
): Settings => unfinishedSettings(place, keysWith) ?? (hasSeenSome ? first : entered);
