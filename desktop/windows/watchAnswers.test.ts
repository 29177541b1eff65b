/*
 * Drives `watchAnswers` with fake timers through two hangs and a stop, with `answer` settling the
 * latest ping.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { PING_INTERVAL_MS, watchAnswers } from './watchAnswers';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test('each hang of a page is reported once', async () => {
  let answer = () => {};
  const silent = vi.fn();
  const ask = () =>
    new Promise<void>((resolve) => {
      answer = resolve;
    });
  const stop = watchAnswers(ask, silent);
  const pass = () => vi.advanceTimersByTimeAsync(PING_INTERVAL_MS);

  await pass();
  answer();
  await pass();
  expect(silent).not.toHaveBeenCalled();
  // This tick finds the second ping unanswered and reports it; the next one stays quiet.
  await pass();
  await pass();
  expect(silent).toHaveBeenCalledTimes(1);
  // The late answer ends the hang, so the next tick pings again.
  answer();
  await pass();
  await pass();
  expect(silent).toHaveBeenCalledTimes(2);
  stop();
  answer();
  await pass();
  await pass();
  await pass();
  expect(silent).toHaveBeenCalledTimes(2);
});
