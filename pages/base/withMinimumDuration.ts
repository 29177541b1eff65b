import { wait } from './wait';

/** Keeps a submit busy for at least a second, so that the second click of a double click is ignored. */
export async function withMinimumDuration<Result>(press: Promise<Result>): Promise<Result> {
  // Also after a failure: a request whose reply was lost may have been charged.
  await Promise.allSettled([press, wait(1_000)]);
  return press;
}
