import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { openTestPage } from '../../api/testing/openTestPage';
import { beginAccountScope } from '../../base/accountScope';
import {
  expireTasksOfOtherAccounts,
  loadGenerationTasks,
  pageHistory,
  patchGenerationTask,
  upsertGenerationTask,
} from '../../tasks/records/generationTaskStore';
import { keepMadePictures } from '../../tasks/records/madePictures';
import type { TaskStatus } from '../../tasks/records/requestStage';
import { aTask } from '../../tasks/testing/aTask';
import { isUnfinished, orderToRepeat, pressesWith, rememberPress } from './lastPress';

const place = ['white', 'domestic'] as const;
const DAY = 24 * 60 * 60_000;
const signIn = (id = 1) => beginAccountScope({ actor_user_id: id });

/** A form with a photo for each letter, whose only setting is a text. */
const keysOf =
  (photos: string) =>
  ({ wish }: { wish: string }) =>
    [...photos].map((photo) => `${wish} ${photo}`);
const restored = (photos: string) =>
  pressesWith(place, keysOf(photos)).find((press) => isUnfinished(press, pageHistory(...place)))?.settings
    .wish;

/** The states are those of the first photos. The others never got a record. */
function order(wish: string, photos: string, ...states: TaskStatus[]): void {
  rememberPress(place, { wish }, keysOf(photos));
  for (const [index, status] of states.entries()) {
    const pictureKey = keysOf(photos)({ wish })[index] ?? '';
    const taskId = status === '生成中' ? pictureKey : undefined;
    upsertGenerationTask(aTask({ id: pictureKey, page: 'white', taskId, status, details: { pictureKey } }));
  }
}

beforeEach(() => {
  vi.useFakeTimers({ toFake: ['Date'] });
  openTestPage();
  signIn();
});
afterEach(() => void vi.useRealTimers());

test.each<[string, () => void, Record<string, string | undefined>]>([
  [
    'an order with a part made belongs to each of its photos',
    () => order('杯', 'abc', '已完成', '提交失败'),
    { a: '杯', c: '杯', dc: '杯', d: undefined },
  ],
  ['one that is being made', () => order('杯', 'ab', '已完成', '生成中'), { a: '杯' }],
  ['one that was refused whole', () => order('杯', 'ab', '提交失败', '提交失败'), { a: '杯' }],
  ['one that is complete', () => order('杯', 'ab', '已完成', '已完成'), { ab: undefined }],
  [
    'photos that were ordered anew no longer belong to the earlier order',
    () => {
      order('杯', 'abc', '已完成');
      order('灯', 'a', '已完成');
      order('伞', 'b', '提交失败');
    },
    { a: undefined, b: '伞', c: '杯', abc: '伞' },
  ],
  [
    'an order that was replaced whole is forgotten',
    () => {
      order('杯', 'abc', '已完成');
      order('灯', 'abcd', '已完成', '已完成', '已完成', '已完成');
    },
    { abc: undefined },
  ],
  [
    'others that are complete leave room for it',
    () => {
      order('杯', 'ab', '已完成');
      for (let count = 0; count < 120; count += 1) order('灯', `${count}`.padStart(3, '0'), '已完成');
    },
    { a: '杯' },
  ],
])('the settings of unfinished orders: %s', (_, press, expected) => {
  press();
  signIn();
  for (const [photos, wish] of Object.entries(expected))
    expect([photos, restored(photos)]).toEqual([photos, wish]);
});

test('an order that was cut off counts as unfinished when its pictures have come since', () => {
  order('杯', 'ab', '生成中', '生成中');
  vi.advanceTimersByTime(3 * DAY);
  signIn();
  for (const { id } of loadGenerationTasks()) patchGenerationTask(id, { status: '已完成' });
  expect(restored('ab')).toBe('杯');
  vi.advanceTimersByTime(60_000);
  signIn();
  expect(restored('ab')).toBe(undefined);
});

test('an order for further pictures of the same photos is continued while they are being made, not the larger one before', () => {
  const keysWith = ({ wish, parts }: Record<'wish' | 'parts', string>) => keysOf(parts)({ wish });
  for (const [wish, parts, status] of [
    ['杯', '123', '已完成'],
    ['灯', '45', '生成中'],
  ] as const) {
    rememberPress(place, { wish, parts }, keysWith, ['parts']);
    for (const pictureKey of keysWith({ wish, parts }))
      upsertGenerationTask(aTask({ id: pictureKey, page: 'white', status, details: { pictureKey } }));
  }
  signIn();
  const last = orderToRepeat(pressesWith(place, keysWith), keysWith, pageHistory(...place));
  expect(last?.settings.wish).toBe('灯');
});

test('the order of most photos goes on while they are being made, not an earlier one that has failed in part', () => {
  order('杯', 'fg', '已完成', '提交失败');
  order('灯', 'abcde', '生成中', '生成中', '生成中', '生成中', '生成中');
  signIn();
  const keysWith = keysOf('abcdefg');
  const last = orderToRepeat(pressesWith(place, keysWith), keysWith, pageHistory(...place));
  expect(last?.settings.wish).toBe('灯');
});

test('after a weekend an order goes on, and a complete one stays complete, also if another account was there first', () => {
  order('杯', 'ab', '已完成');
  order('灯', 'c', '已完成');
  vi.advanceTimersByTime(3 * DAY);
  signIn(2);
  expireTasksOfOtherAccounts();
  signIn();
  expect(loadGenerationTasks()).toEqual([]);
  expect([restored('ab'), restored('c')]).toEqual(['杯', undefined]);
  vi.advanceTimersByTime(28 * DAY);
  expect(restored('ab')).toBe(undefined);
});

test('once made pictures had to be forgotten, orders from before count as complete', () => {
  order('杯', 'ab', '已完成');
  vi.advanceTimersByTime(DAY);
  const others = Array.from({ length: 2_000 }, (_, index) => `other ${index}`);
  const made = others.map((id) => aTask({ id, status: '已完成', details: { pictureKey: id } }));
  keepMadePictures(made, []);
  expect(restored('ab')).toBe(undefined);
});
