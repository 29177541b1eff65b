/*
 * Turns the timer of `surroundings` into a promise, which can't be cancelled.
 */
import { surroundings } from './surroundings';

export const wait = (milliseconds: number): Promise<void> =>
  new Promise((resolve) => void surroundings.after(milliseconds, resolve));
