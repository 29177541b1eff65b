import { wait } from './wait';

/** A double click is over by then. */
const MINIMUM_MS = 1_000;
/** Nobody sees that a button is free and presses it sooner: such a press was aimed at the busy button. */
const REACTION_MS = 500;

/** Keeps a submit busy long enough that a double click, and an impatient press as it ends, count once. */
export async function withMinimumDuration<Result>(press: Promise<Result>): Promise<Result> {
  const minimum = wait(MINIMUM_MS);
  // Also after a failure: a request whose reply was lost may have been charged.
  await Promise.allSettled([press]);
  await Promise.all([minimum, wait(REACTION_MS)]);
  return press;
}
