import { surroundings } from './surroundings';

/**
 * Whether a pause or a cache entry that started at `since` still lasts. A start in the future means that the clock
 * was set back; it counts as over, so that nobody waits for the clock to catch up.
 */
export const isWithin = (milliseconds: number, since: number, now = surroundings.now()): boolean =>
  since <= now && now - since < milliseconds;
