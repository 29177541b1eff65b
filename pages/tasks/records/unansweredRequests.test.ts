import { expect, test, vi } from 'vitest';
import { isoNow } from '../../base/isoNow';
import { notePress } from '../../base/pressSeries';
import { aTask } from '../testing/aTask';
import { unansweredFor } from './unansweredRequests';

test('clicks that follow each other closely order one picture; after a pause, a press orders another', () => {
  vi.useFakeTimers();
  notePress();
  const ordered = aTask({
    taskId: 'image_1',
    status: '生成中',
    createdAt: isoNow(),
    details: { pictureKey: 'cup' },
  });
  const pressAfter = (pause: number) => {
    vi.advanceTimersByTime(pause);
    notePress();
    return unansweredFor(['cup'], [ordered]);
  };
  expect([2_000, 2_500, 2_500].map(pressAfter)).toEqual([ordered, ordered, ordered]);
  expect(pressAfter(4_000)).toBeUndefined();
  vi.useRealTimers();
});
