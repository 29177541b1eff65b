import { wait } from './wait';

/** Keeps a submit busy for at least a second, so that the second click of a double click is ignored. */
export async function withMinimumDuration<Result>(press: Promise<Result>): Promise<Result> {
  const [result] = await Promise.all([press, wait(1_000)]);
  return result;
}
