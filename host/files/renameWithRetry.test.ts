/*
 * Runs `renameWithRetry` against a mocked `rename` that fails with the listed codes in turn, then
 * succeeds. Codes of a held file lead to four calls at most, while ENOENT is passed on after the
 * first.
 */
import { rename } from 'node:fs/promises';
import { expect, test, vi } from 'vitest';
import { codedError, errorCode } from './errorCode';
import { renameWithRetry } from './renameWithRetry';

vi.mock('node:fs/promises');

test.each([
  { failures: ['EPERM', 'EACCES', 'EBUSY'], outcome: 'renamed', calls: 4 },
  { failures: ['EBUSY', 'EBUSY', 'EBUSY', 'EBUSY', 'EBUSY'], outcome: 'EBUSY', calls: 4 },
  { failures: ['ENOENT'], outcome: 'ENOENT', calls: 1 },
])('after $failures the outcome is $outcome', async ({ failures, outcome, calls }) => {
  // The second row queues five failures and uses four; without the reset, the last would leak into
  // the next row.
  const mock = vi.mocked(rename).mockReset();
  for (const code of failures) mock.mockRejectedValueOnce(codedError(code, code));
  expect(await renameWithRetry('a', 'b', [1, 1, 1]).then(() => 'renamed', errorCode)).toBe(outcome);
  expect(mock).toHaveBeenCalledTimes(calls);
});
