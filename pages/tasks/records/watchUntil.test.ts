import { expect, test, vi } from 'vitest';
import { openTestPage } from '../../api/testing/openTestPage';
import { announceTaskChange } from './generationTaskStore';
import { watchUntil } from './watchUntil';

test('the end is noticed at a change of the task list or within a second, and once', () => {
  vi.useFakeTimers();
  openTestPage();
  const end = vi.fn();
  let isOver = false;
  watchUntil(() => isOver, end);
  announceTaskChange();
  vi.advanceTimersByTime(5_000);
  expect(end).not.toHaveBeenCalled();
  isOver = true;
  vi.advanceTimersByTime(1_000);
  expect(end).toHaveBeenCalledOnce();
  watchUntil(() => isOver, end);
  announceTaskChange();
  vi.advanceTimersByTime(5_000);
  expect(end).toHaveBeenCalledTimes(2);
  vi.useRealTimers();
});
