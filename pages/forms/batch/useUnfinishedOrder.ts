import { useEffect, useMemo, useRef, useState } from 'react';
import { isOfPage, pageHistory } from '../../tasks/records/generationTaskStore';
import { pictureStates } from '../../tasks/records/pictureState';
import { isPictureMissing } from '../../tasks/records/requestStage';
import { useTasks } from '../../tasks/records/useTasks';
import { useHandler } from '../../ui/useHandler';
import {
  type FormPlace,
  isUnfinished,
  type KeysWith,
  ownPresses,
  type Press,
  pressesWith,
  rememberPress,
} from './lastPress';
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

/** How the form's photos were ordered earlier. */
interface EarlierOrders<Settings> {
  keysWith?: KeysWith<Settings>;
  presses: readonly Press<Settings>[];
  /** See `ownPresses`. */
  own: readonly number[];
}

/**
 * Looks up how the form's photos were last ordered, whatever became of that order, and offers its settings. By itself
 * the form takes over only those of an unfinished order, where the user has chosen nothing. There is always a way back.
 */
export function useUnfinishedOrder<Settings extends object>(options: UnfinishedOrderOptions<Settings>) {
  const { first, settings, keysWith, parts, takeOver, unit } = options;
  const [page, businessMode] = options.place;
  const tasks = useTasks((all) => all.filter(isOfPage(page, businessMode)));
  const history = useMemo(() => pageHistory(page, businessMode, tasks), [page, businessMode, tasks]);

  const [earlier, setEarlier] = useState<EarlierOrders<Settings>>({ presses: [], own: [] });
  function lookUp(own = earlier.own): void {
    const presses = pressesWith([page, businessMode], keysWith);
    const isEmpty = !keysWith(settings).some(Boolean);
    setEarlier({ keysWith, presses, own: ownPresses(own, presses, isEmpty) });
  }
  if (earlier.keysWith !== keysWith) lookUp();

  const [order, isComplete] = useMemo(() => {
    const { presses, own } = earlier;
    // Of its own orders, the form offers only those that have failed in part.
    const isNews = ({ at, settings, keys }: Press<Settings>) => {
      if (!own.includes(at)) return true;
      const shown = keysWith(settings).filter((key) => keys.includes(key));
      return pictureStates(shown, history).some(({ repeating }) => isPictureMissing(repeating));
    };
    const news = presses.filter(isNews);
    const unfinished = news.find((press) => isUnfinished(press, history));
    return [(unfinished ?? news[0])?.settings, !unfinished];
  }, [earlier, keysWith, history]);
  const continued = order && hasSettings(first, settings, order) ? order : undefined;
  const [restored, setRestored] = useState<RestoredSettings<Settings>>();
  const isInUse = useRef(false);

  const countWith = (wanted: Settings): number =>
    pictureStates(keysWith(wanted), history).filter(({ repeating }) => repeating !== 'anew').length;

  function restore(wanted: Settings): void {
    setRestored(restoring(settings, wanted, restored));
    takeOver(wanted, false);
  }

  const photosChanged = useHandler((_: KeysWith<Settings>) => {
    const form = { first, settings, order, isComplete, restored, countWith, isInUse: isInUse.current };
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
      if (!continued && countWith(ordered) === 0) setRestored(undefined);
      lookUp([...earlier.own, rememberPress([page, businessMode], ordered, keysWith, parts)]);
    },
    /** The earlier order of the photos, if the form has its settings. */
    continued,
    offer: settingsOffer({
      first,
      settings,
      order,
      isComplete,
      restored,
      countWith,
      unit,
      restore,
      takeBack,
    }),
  };
}
