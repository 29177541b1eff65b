/*
 * Checks that errors of a held file are retried until the delays run out, and that a missing file
 * fails at once.
 */
import { expect, test, vi } from 'vitest';
import { retryWhileHeld } from './retryWhileHeld';

const codeOf = (error: { code: string }) => error.code;

test.each([
  { failures: ['EPERM', 'EACCES', 'EBUSY'], outcome: 'done', calls: 4 },
  { failures: ['EBUSY', 'EBUSY', 'EBUSY', 'EBUSY', 'EBUSY'], outcome: 'EBUSY', calls: 4 },
  { failures: ['ENOENT'], outcome: 'ENOENT', calls: 1 },
])('after $failures the outcome is $outcome', async ({ failures, outcome, calls }) => {
  // Queued failures come first, then `done`. Three delays allow four calls, and the error of the
  // fourth passes through.
  const step = vi.fn(async () => 'done');
  for (const code of failures) step.mockRejectedValueOnce(Object.assign(new Error(code), { code }));
  expect(await retryWhileHeld(step, [1, 1, 1]).catch(codeOf)).toBe(outcome);
  expect(step).toHaveBeenCalledTimes(calls);
});
