import { wait } from './wait';

/**
 * A press that asks for pictures takes at least so long: however fast the service answers, the second one of a double
 * click finds the button busy.
 */
export async function takeASecond<Result>(press: Promise<Result>): Promise<Result> {
  const [result] = await Promise.all([press, wait(1_000)]);
  return result;
}
