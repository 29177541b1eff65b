import { pauseAfterFailures } from './createPollBackoff';
import { wait } from './wait';

/**
 * Repeats `run` after growing pauses until it succeeds, or until `onFailure` returns false. Resolves with nothing once
 * it is no longer wanted.
 */
export async function retryWhile<Result>(
  isWanted: () => boolean,
  run: () => Promise<Result>,
  onFailure: (error: unknown) => unknown = () => {},
): Promise<Result | undefined> {
  for (let failures = 1; isWanted(); failures++) {
    try {
      const result = await run();
      return isWanted() ? result : undefined;
    } catch (error) {
      if (!isWanted() || onFailure(error) === false) return undefined;
      await wait(pauseAfterFailures(failures));
    }
  }
  return undefined;
}
