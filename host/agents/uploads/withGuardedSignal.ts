import { timeLimit } from '../../cloud/timeLimit';

/** Runs a transfer that is aborted at its time limit, or within 250 ms of a change of login. */
export async function withGuardedSignal<Result>(
  assertCurrent: () => void,
  timeoutMs: number,
  transfer: (signal: AbortSignal) => Promise<Result>,
): Promise<Result> {
  assertCurrent();
  const controller = new AbortController();
  const deadline = timeLimit(timeoutMs);
  const guard = setInterval(() => {
    try {
      deadline.throwIfAborted();
      assertCurrent();
    } catch (error) {
      controller.abort(error);
    }
  }, 250).unref();
  const result = await transfer(controller.signal).finally(() => clearInterval(guard));
  assertCurrent();
  return result;
}
