import { pageWide, surroundings } from './surroundings';

/** An impatient user clicks again after less than this. */
const PAUSE_MS = 3_000;

const series = pageWide(() => ({ beganAt: 0, lastAt: -Infinity }));

const isGoingOn = (now: number): boolean => Math.abs(now - series().lastAt) < PAUSE_MS;

/**
 * Call for every click on a button that costs points, also while it is busy or disabled. Returns the time of the first of
 * the clicks that follow each other closely.
 */
export function notePress(): number {
  const now = surroundings.now();
  if (!isGoingOn(now)) series().beganAt = now;
  series().lastAt = now;
  return series().beganAt;
}

/** Nobody decides within this time to pay for a picture once more: such a press was aimed at the button before. */
const REACTION_MS = 2_000;

/** Whether something has happened since the user decided on the present press, at the first of those clicks. */
export function isAfterPress(time = 0): boolean {
  const now = surroundings.now();
  const decidedAt = isGoingOn(now) ? series().beganAt : now;
  return time <= now && decidedAt - time < REACTION_MS;
}
