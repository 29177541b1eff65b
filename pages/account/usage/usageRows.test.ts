/*
 * Checks the points and the output count of the rows made from a service reply, where several
 * fields compete for one cell.
 */
import { expect, test } from 'vitest';
import { aTask } from '../../tasks/testing/aTask';
import { usageRowsFromPayload } from './usageRows';

// An estimate of 2.2 for a video shows as 3. A video's `points` of 4 count as charged and beat the
// estimate of 9, while the same figures without a video workspace stay unconfirmed.
test.each([
  [{ status: 'failed', charged_points: 0 }, '未扣点'],
  [{ workspace: 'video', estimated_points: 2.2 }, '3'],
  [{ workspace: '视频生成', points: 4, estimated_points: 9 }, '4'],
  [{ points: 4, estimated_points: 9 }, '最终扣点以服务端确认为准'],
])('the record %o shows %s as its points', (record, points) => {
  expect(usageRowsFromPayload({ items: [record] }, '我')).toMatchObject([
    { time: '-', operator: '我', outputCount: '1', points },
  ]);
});

test('a collage counts as the pictures that it was cut into', () => {
  const items = ['a', 'b'].map((task_id) => ({ task_id, output_count: 2 }));
  // 9 local pictures exceed the 2 of the service and win; 1 does not, so 2 stays.
  const tasks = [aTask({ taskId: 'a', outputCount: '9' }), aTask({ taskId: 'b', outputCount: '1' })];
  const rows = usageRowsFromPayload({ items }, '我', 'domestic', tasks);
  expect(rows.map(({ outputCount }) => outputCount)).toEqual(['9', '2']);
});
