/*
 * Pins down which of two snapshots of a task wins, when polling may end and how long the next
 * query waits. Each task has a single output, so the cases differ only in status, result path and
 * attempt count.
 */
import { expect, test } from 'vitest';
import type { PoseTask } from '../../../../contracts/pose/PoseTask';
import { FRESH_POLL_STATE, pollStateAfterQuery } from './posePollState';
import { isPoseTaskFinished, isStalePoseTaskSnapshot, mergePoseTaskSnapshot } from './poseSnapshots';

const task = (status: string, resultAccessPath?: string, attemptCount = 1) =>
  ({
    mainTaskId: 't',
    status,
    subTasks: [{ subTaskId: 's', status, resultAccessPath, attemptCount }],
  }) as PoseTask;

// Attempt counts outrank statuses: attempt 2 still processing replaces a completed attempt 1, and
// a completed attempt 1 can't replace attempt 2.
test.each([
  [task('completed', '/a'), task('processing'), true],
  [task('completed', '/a'), task('processing', undefined, 2), false],
  [task('processing', undefined, 2), task('completed', '/a'), true],
  [task('quality_pending', '/a'), task('quality_pending'), true],
  [task('quality_pending', '/a'), task('processing', '/a'), true],
  [task('quality_pending', '/a'), task('quality_failed'), false],
])('snapshot %# is stale or not', (stored, incoming, isStale) => {
  expect(isStalePoseTaskSnapshot(stored, incoming)).toBe(isStale);
});

test('a running task keeps its results, and a completed one is polled until it has them', () => {
  expect(mergePoseTaskSnapshot(task('processing', '/a'), task('processing'))).toEqual(
    task('processing', '/a'),
  );
  expect(mergePoseTaskSnapshot(task('processing', '/a'), task('completed'))).toEqual(task('completed'));
  expect([task('completed'), task('completed', '/a')].map(isPoseTaskFinished)).toEqual([false, true]);
});

// The query itself is counted first: 4 failures become 5, and 5,000 * 2 ** 5 is 160,000. Ten
// failures would give 5,120,000, which is cut to 300,000. Attempt 360 reaches the cap.
test.each([
  [{ failures: 4 }, true, 160_000],
  [{ failures: 9 }, true, 300_000],
  [{ failures: 9 }, false, 0],
  [{ attempts: 359 }, false, 60_000],
])('after %j and a query that failed: %s, the next waits %i ms', (before, hasFailed, pause) => {
  expect(pollStateAfterQuery({ ...FRESH_POLL_STATE, ...before }, hasFailed, 0).pauseMs).toBe(pause);
});
