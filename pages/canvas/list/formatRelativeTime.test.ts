import { expect, test } from 'vitest';
import { formatRelativeTime } from './formatRelativeTime';

const now = new Date(2026, 11, 26, 0, 30).getTime();

test.each([
  [-60, '刚刚'],
  [59, '刚刚'],
  [12 * 60 + 59, '12 分钟前'],
  [61 * 60, '1 小时前'],
  [29 * 86_400, '29 天前'],
  [31 * 86_400, '2026-11-25'],
])('%d seconds ago reads %s', (seconds, text) => {
  expect(formatRelativeTime(new Date(now - seconds * 1000).toISOString(), now)).toBe(text);
});
