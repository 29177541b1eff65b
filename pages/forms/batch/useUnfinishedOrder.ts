import { useEffect, useMemo, useRef, useState } from 'react';
import { isOfPage, pageHistory } from '../../tasks/records/generationTaskStore';
import { useTasks } from '../../tasks/records/useTasks';
import { useHandler } from '../../ui/useHandler';
import {
  countOrdered,
  type FormPlace,
  isUnfinished,
  type KeysWith,
  lacksSome,
  orderToRepeat,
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
  /** Counts what settings save, where the user may have changed what `keysWith` doesn't look at. */
  savedWith?: KeysWith<Settings>;
  /** These two: see `rememberPress`. */
  parts?: readonly (keyof Settings)[];
  unsentWith?: KeysWith<Settings>;
  /** `isBack`: those from before the restored ones. Taken back in part, they can have a ratio of another model. */
  takeOver: (settings: Settings, isBack: boolean) => void;
  /** What a key stands for, as in `leftOutNote`. */
  unit?: string;
}

/**
 * Looks up how the form's photos were last ordered, whatever became of that order, and offers its settings. By itself
 * the form takes over only those of an unfinished order, where the user has chosen nothing. There is always a way back.
 */
export function useUnfinishedOrder<Settings extends object>(options: UnfinishedOrderOptions<Settings>) {
  const { first, settings, keysWith, savedWith = keysWith, parts, unsentWith, takeOver, unit } = options;
  const [page, businessMode] = options.place;
  const tasks = useTasks((all) => all.filter(isOfPage(page, businessMode)));
  const history = useMemo(() => pageHistory(page, businessMode, tasks), [page, businessMode, tasks]);

  /** `own`: when the form has ordered something. That is no news while it has some of those photos. */
  const lookUp = (own: readonly number[]) => {
    const presses = pressesWith([page, businessMode], keysWith);
    const isEmpty = !keysWith(settings).some(Boolean);
    return { keysWith, presses, own: isEmpty || presses.some(({ at }) => own.includes(at)) ? own : [] };
  };
  const [earlier, setEarlier] = useState(() => lookUp([]));
  if (earlier.keysWith !== keysWith) setEarlier(lookUp(earlier.own));

  const [last, isComplete, isOfHalf, isOwn] = useMemo(() => {
    const isNews = ({ at, shown }: (typeof earlier.presses)[number]) =>
      !earlier.own.includes(at) || lacksSome(shown, history);
    const press = orderToRepeat(earlier.presses.filter(isNews), keysWith, history);
    if (!press) return [];
    const { at, settings, isOfHalf } = press;
    return [settings, !isUnfinished(press, history), isOfHalf, earlier.own.includes(at)];
  }, [earlier, keysWith, history]);
  // An order of an earlier version may lack a setting.
  const order = last && { ...first, ...last };
  const continued = order && hasSettings(first, settings, order) ? order : undefined;
  const [restored, setRestored] = useState<RestoredSettings<Settings>>();
  const isInUse = useRef(false);

  const countWith = (wanted: Settings): number => countOrdered(savedWith(wanted), history);
  const form = { first, settings, order, isComplete, isOfHalf, restored, countWith };

  function restore(wanted: Settings): void {
    setRestored(restoring(settings, wanted, restored));
    takeOver(wanted, false);
  }

  const photosChanged = useHandler((_: KeysWith<Settings>) => {
    const wanted = orderToRestore({ ...form, isInUse: isInUse.current });
    if (wanted) restore(wanted);
  });
  useEffect(() => photosChanged(keysWith), [photosChanged, keysWith]);

  function takeBack(before: Settings): void {
    isInUse.current = true;
    setRestored(undefined);
    takeOver(before, true);
  }

  return {
    /** `rememberPress`; with what it orders, if that isn't rendered yet. */
    remember(ordered = settings) {
      isInUse.current = true;
      // Other photos are ordered with the restored settings: they are the form's own now.
      if (!continued && countWith(ordered) === 0) setRestored(undefined);
      const press = rememberPress([page, businessMode], ordered, keysWith, parts, unsentWith);
      setEarlier(lookUp([...earlier.own, press.at]));
      return press;
    },
    /** The earlier order of the photos. */
    order,
    /** The same, if the form has its settings, and can have lost its other files since. */
    continued: isOwn ? undefined : continued,
    offer: settingsOffer({ ...form, unit, restore, takeBack }),
  };
}
