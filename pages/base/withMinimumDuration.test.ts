/*
 * Checks on fake time that a press keeps its own result while its end is held back.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { wait } from './wait';
import { withMinimumDuration } from './withMinimumDuration';

afterEach(() => vi.useRealTimers());

// The later end counts: 100 + 500 is less than the minimum of 1,000, while 3,000 + 500 exceeds it.
test.each([
  ['a fast press covers a double click', 100, 1_000],
  ['a slow press covers one more that lands just after it', 3_000, 3_500],
])('%s', async (_, takes, busyFor) => {
  vi.useFakeTimers();
  const started = Date.now();
  const press = withMinimumDuration(wait(takes).then(() => Date.now()));
  await vi.runAllTimersAsync();
  expect([await press, Date.now()]).toEqual([started + takes, started + busyFor]);
});
