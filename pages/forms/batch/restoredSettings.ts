import { isSameJson } from '../../../contracts/values/records';

/** What a form has taken over from an unfinished order, and what was there before. */
export interface RestoredSettings<Settings> {
  before: Settings;
  after: Settings;
}

/** Only those of a new form are compared. What else an order remembers belongs to its photos. */
const fieldsOf = <Settings extends object>(first: Settings) => Object.keys(first) as (keyof Settings)[];

export const hasSettings = <Settings extends object>(
  first: Settings,
  now: Settings,
  order: Settings,
): boolean => fieldsOf(first).every((field) => isSameJson(now[field], order[field]));

/** Nothing would be lost: each setting is the first one or the order's own. */
export const isUntouched = <Settings extends object>(
  first: Settings,
  now: Settings,
  order: Settings,
): boolean =>
  fieldsOf(first).every(
    (field) => isSameJson(now[field], first[field]) || isSameJson(now[field], order[field]),
  );

/** The form takes over `order`. What an earlier restoration has replaced can still be brought back. */
export function restoring<Settings extends object>(
  now: Settings,
  order: Settings,
  last: RestoredSettings<Settings> = { before: now, after: now },
): RestoredSettings<Settings> {
  const before = { ...now };
  for (const field of fieldsOf(now))
    if (isSameJson(now[field], last.after[field])) before[field] = last.before[field];
  return { before, after: order };
}
