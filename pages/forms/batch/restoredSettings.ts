import { isSameJson } from '../../../contracts/values/records';

/** What a form has taken over from an earlier order, and what was there before. */
export interface RestoredSettings<Settings> {
  before: Settings;
  after: Settings;
}

/** Only those of a new form are compared. What else an order remembers belongs to its photos. */
const fieldsOf = <Settings extends object>(first: Partial<Settings>) =>
  Object.keys(first) as (keyof Settings)[];

export const hasSettings = <Settings extends object>(
  first: Partial<Settings>,
  now: Settings,
  order: Settings,
): boolean => fieldsOf(first).every((field) => isSameJson(now[field], order[field]));

/** Nothing would be lost: each setting is the first one or the order's own. */
const isUntouched = <Settings extends object>(
  first: Partial<Settings>,
  now: Settings,
  order: Settings,
): boolean =>
  fieldsOf(first).every(
    (field) => isSameJson(now[field], first[field]) || isSameJson(now[field], order[field]),
  );

/** The form without what it has taken over. What was changed since stays. */
function takenBack<Settings extends object>(now: Settings, last: RestoredSettings<Settings>): Settings {
  const before = { ...now };
  for (const field of fieldsOf(now))
    if (isSameJson(now[field], last.after[field])) before[field] = last.before[field];
  return before;
}

/** The form takes over `order`. What an earlier restoration has replaced can still be brought back. */
export const restoring = <Settings extends object>(
  now: Settings,
  order: Settings,
  last?: RestoredSettings<Settings>,
): RestoredSettings<Settings> => ({ before: last ? takenBack(now, last) : now, after: order });

/** A form whose photos may belong to an earlier order. */
export interface RestorableForm<Settings extends object> {
  /** The settings of a new form. Only its fields are compared. */
  first: Partial<Settings>;
  settings: Settings;
  /** Those of the earlier order. */
  order?: Settings;
  /** The order has all its pictures: the user decides whether they are wanted again. */
  isComplete?: boolean;
  /** See `isOfHalf` in `lastPress.ts`. */
  isOfHalf?: boolean;
  restored?: RestoredSettings<Settings>;
  /** How many of the form's pictures exist or are being made with these settings. */
  countWith: (settings: Settings) => number;
  /** What is counted, as in `leftOutNote`. */
  unit?: string;
  restore: (order: Settings) => void;
  takeBack: (before: Settings) => void;
}

/** Call when photos are chosen. Returns the order whose settings the form takes over by itself, if there is one. */
export function orderToRestore<Settings extends object>({
  first,
  settings,
  order,
  isComplete,
  isOfHalf,
  restored,
  countWith,
  isInUse,
}: Omit<RestorableForm<Settings>, 'unit' | 'restore' | 'takeBack'> & {
  /** The user has ordered something with the form's settings, or has declined others. */
  isInUse: boolean;
}): Settings | undefined {
  if (!order || isComplete || !isOfHalf || hasSettings(first, settings, order)) return undefined;
  // What was restored for other photos gives way. Who has changed it, or changed it back, has declined it.
  const isFree = restored
    ? hasSettings(first, settings, restored.after) && countWith(settings) === 0
    : !isInUse && isUntouched(first, settings, order);
  return isFree ? order : undefined;
}

/** A remark below the paid button, and the button that follows it. */
export interface SettingsOffer {
  text: string;
  label: string;
  accept: () => void;
}

/** Other settings for the form: those of the order, where that saves pictures, or those from before it. */
export function settingsOffer<Settings extends object>(
  form: RestorableForm<Settings>,
): SettingsOffer | undefined {
  const { first, settings, order, isOfHalf, restored, countWith, unit = '张' } = form;
  const before = restored && takenBack(settings, restored);
  const isRestored = before && !hasSettings(first, settings, before);
  // The order of a few photos waits until the restored settings, which concern all of them, are gone.
  if (order && !hasSettings(first, settings, order) && (isOfHalf || !isRestored)) {
    const count = countWith(order);
    if (count > countWith(settings))
      return {
        text: `已用上次的设置生成 ${count} ${unit}`,
        label: form.isComplete ? '恢复设置' : '恢复设置只补其余',
        accept: () => form.restore(order),
      };
  }
  if (!isRestored) return undefined;
  return { text: '已恢复上次的设置', label: '改回', accept: () => form.takeBack(before) };
}
