import { afterEach, expect, test, vi } from 'vitest';
import {
  compactLocalTimestamp,
  formatDateOnly,
  localDateTimeText,
  localIsoWithOffset,
  nowText,
  parseServerTime,
  uniqueStamp,
} from './stamps';

afterEach(() => {
  vi.unstubAllEnvs();
  vi.useRealTimers();
});

test.each([
  ['Asia/Shanghai', '2025-01-31T09:05:07+08:00', '20250131_090507', '09:05:07'],
  ['America/St_Johns', '2025-01-30T21:35:07-03:30', '20250130_213507', '21:35:07'],
  ['UTC', '2025-01-31T01:05:07+00:00', '20250131_010507', '01:05:07'],
])('stamps use the local time in %s', (zone, iso, compact, clock) => {
  vi.stubEnv('TZ', zone);
  vi.useFakeTimers({ now: Date.UTC(2025, 0, 31, 1, 5, 7, 9) });
  expect(localIsoWithOffset()).toBe(iso);
  expect(compactLocalTimestamp()).toBe(compact);
  expect(nowText()).toBe(clock);
  expect(uniqueStamp()).toMatch(new RegExp(`^${compact.replace('_', '')}009_[0-9a-f]{6}$`));
});

test.each([
  [' 2025-01-31T09:05:07Z ', '2025-01-31'],
  ['有效期至 2025-01-31', '2025-01-31'],
  ['Fri, 31 Jan 2025 01:05:07 GMT', '2025-01-31'],
  ['2025/1/31', '2025-01-31'],
  ['长期有效', '长期有效'],
  ['  ', ''],
])('the day of %j', (text, day) => {
  vi.stubEnv('TZ', 'Asia/Shanghai');
  expect(formatDateOnly(text)).toBe(day);
});

test('a time of the service without a zone is China Standard Time', () => {
  const times = [
    '2024-05-01T10:00:00',
    '2024-05-01 10:00:00',
    '2024-05-01T02:00:00Z',
    '2024-05-01T03:00:00+01:00',
  ];
  expect(times.map(parseServerTime)).toEqual(times.map(() => Date.UTC(2024, 4, 1, 2)));
  expect(new Set(times.map(localDateTimeText)).size).toBe(1);
  expect([localDateTimeText('昨天'), localDateTimeText('')]).toEqual(['昨天', '-']);
});

test('times follow a computer that is taken to another time zone', () => {
  const texts = ['Asia/Shanghai', 'America/New_York'].map((zone) => {
    vi.stubEnv('TZ', zone);
    return localDateTimeText('2025-01-31T01:05:07Z');
  });
  expect(texts).toEqual(['2025/1/31 09:05:07', '2025/1/30 20:05:07']);
});
