import { useEffect, useMemo, useRef, useState } from 'react';
import { currentAccountScope } from '../../base/accountScope';
import { isOfPage, pageHistory } from '../../tasks/records/generationTaskStore';
import { pictureStates } from '../../tasks/records/pictureState';
import { isPictureMissing } from '../../tasks/records/requestStage';
import { useTasks } from '../../tasks/records/useTasks';
import { useHandler } from '../../ui/useHandler';
import { type FormPlace, type KeysWith, rememberPress, unfinishedPresses } from './lastPress';
import {
  hasSettings,
  orderToRestore,
  type RestoredSettings,
  restoring,
  settingsOffer,
} from './restoredSettings';

interface UnfinishedOrderOptions<Settings extends object> {
  place: FormPlace;
  /** The settings of a new form, without drafts. Only its fields are compared. */
  first: Partial<Settings>;
  settings: Settings;
  /** Memoised: a new function means that other photos were chosen. */
  keysWith: KeysWith<Settings>;
  /** See `rememberPress`. */
  parts?: readonly (keyof Settings)[];
  /** `isBack`: those from before the restored ones. Taken back in part, they can have a ratio of another model. */
  takeOver: (settings: Settings, isBack: boolean) => void;
  /** What a key stands for, as in `leftOutNote`. */
  unit?: string;
}

/**
 * Brings back the settings with which the form's photos were last ordered, if that order is unfinished. By itself it
 * does so only where the user has chosen nothing; else it offers them. There is always a way back.
 */
export function useUnfinishedOrder<Settings extends object>(options: UnfinishedOrderOptions<Settings>) {
  const { first, settings, keysWith, parts, takeOver, unit } = options;
  const [page, businessMode] = options.place;
  const tasks = useTasks((all) => all.filter(isOfPage(page, businessMode)));
  const history = useMemo(() => pageHistory(page, businessMode, tasks), [page, businessMode, tasks]);
  const order = useMemo(() => {
    const [press] = unfinishedPresses<Settings>([page, businessMode], keysWith, history);
    if (!press || press.at < currentAccountScope().since) return press?.settings;
    // What was ordered since the sign-in leaves nothing to go on with while all of it is being made.
    const states = pictureStates(keysWith(press.settings), history);
    return states.some(({ repeating }) => isPictureMissing(repeating)) ? press.settings : undefined;
  }, [page, businessMode, keysWith, history]);
  const [restored, setRestored] = useState<RestoredSettings<Settings>>();
  const isInUse = useRef(false);

  const countWith = (wanted: Settings): number =>
    pictureStates(keysWith(wanted), history).filter(({ repeating }) => repeating !== 'anew').length;

  function restore(wanted: Settings): void {
    setRestored(restoring(settings, wanted, restored));
    takeOver(wanted, false);
  }

  const photosChanged = useHandler((_: KeysWith<Settings>) => {
    const form = { first, settings, order, restored, countWith, isInUse: isInUse.current };
    const wanted = orderToRestore(form);
    if (wanted) restore(wanted);
  });
  useEffect(() => photosChanged(keysWith), [photosChanged, keysWith]);

  function takeBack(before: Settings): void {
    isInUse.current = true;
    setRestored(undefined);
    takeOver(before, true);
  }

  return {
    /** Call at each press, before anything is sent; with what it orders, if that isn't rendered yet. */
    remember(ordered = settings) {
      isInUse.current = true;
      // Other photos are ordered with the restored settings: they are the form's own now.
      if (!order && countWith(ordered) === 0) setRestored(undefined);
      rememberPress([page, businessMode], ordered, keysWith, parts);
    },
    /** The unfinished order of the photos, if the form has its settings. */
    continued: order && hasSettings(first, settings, order) ? order : undefined,
    offer: settingsOffer({ first, settings, order, restored, countWith, unit, restore, takeBack }),
  };
}
