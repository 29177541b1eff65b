import { pageWide, surroundings } from './surroundings';

/** An impatient user clicks again after less than this. */
const PAUSE_MS = 3_000;

const series = pageWide(() => ({ beganAt: 0, lastAt: -Infinity }));

const isGoingOn = (now: number): boolean => Math.abs(now - series().lastAt) < PAUSE_MS;

/**
 * Call for every click on a button that costs points, also while it is busy or disabled. True for the first of the
 * clicks that follow each other closely.
 */
export function notePress(): boolean {
  const now = surroundings.now();
  const isFirst = !isGoingOn(now);
  if (isFirst) series().beganAt = now;
  series().lastAt = now;
  return isFirst;
}

/** When the user decided on the present press: at the first of those clicks. */
export function pressDecidedAt(): number {
  const now = surroundings.now();
  return isGoingOn(now) ? series().beganAt : now;
}
