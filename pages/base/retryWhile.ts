import { pauseAfterFailures } from './createPollBackoff';
import { wait } from './wait';

/** Repeats `run` after growing pauses until it succeeds. Resolves with nothing once it is no longer wanted. */
export async function retryWhile<Result>(
  isWanted: () => boolean,
  run: () => Promise<Result>,
): Promise<Result | undefined> {
  for (let failures = 1; isWanted(); failures++) {
    try {
      return await run();
    } catch {
      await wait(pauseAfterFailures(failures));
    }
  }
  return undefined;
}
