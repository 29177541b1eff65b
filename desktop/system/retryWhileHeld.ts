import { setTimeout as wait } from 'node:timers/promises';

const heldCodes = new Set(['EPERM', 'EACCES', 'EBUSY']);
/**
 * About five seconds in all, at short intervals: some programs open a file again and again, and free it for a moment
 * only. Elsewhere than on Windows these errors are permanent.
 */
const defaultDelays = process.platform === 'win32' ? [10, 25, 50, ...Array<number>(50).fill(100)] : [];

/** Windows refuses to write or rename a file while a virus scanner or another reader has it open. */
export async function retryWhileHeld<Result>(
  step: () => Result | Promise<Result>,
  delays = defaultDelays,
): Promise<Result> {
  for (const delay of delays) {
    try {
      return await step();
    } catch (error) {
      if (!heldCodes.has((error as NodeJS.ErrnoException).code ?? '')) throw error;
      await wait(delay);
    }
  }
  return step();
}
