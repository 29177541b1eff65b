import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { openTestPage } from '../../api/testing/openTestPage';
import { beginAccountScope } from '../../base/accountScope';
import {
  loadGenerationTasks,
  patchGenerationTask,
  upsertGenerationTask,
} from '../../tasks/records/generationTaskStore';
import type { TaskStatus } from '../../tasks/records/requestStage';
import { aTask } from '../../tasks/testing/aTask';
import { noteEntered, rememberPress, unfinishedSettings } from './lastPress';

interface Settings {
  model: string;
  wish: string;
}
const first: Settings = { model: 'old', wish: '' };
const ordered: Settings = { model: 'new', wish: '保温杯' };
const keysOf =
  (...photos: string[]) =>
  ({ model, wish }: Settings) =>
    photos.map((photo) => [model, wish, photo].join());
const place = ['white', 'domestic'] as const;

/** An order of three photos, by the states of its requests, and the sign-in after it. */
function order(settings: Settings, ...states: TaskStatus[]): void {
  const keys = keysOf('a', 'b', 'c')(settings);
  rememberPress(place, settings, keys);
  for (const [index, status] of states.entries()) {
    const pictureKey = keys[index] ?? '';
    const taskId = status === '生成中' ? pictureKey : undefined;
    upsertGenerationTask(aTask({ id: pictureKey, page: 'white', taskId, status, details: { pictureKey } }));
  }
  beginAccountScope({ actor_user_id: 1 });
}

/** What the form takes over when these photos are chosen, after the user has entered `changes`. */
function restored(photos: string, now = first, changes: Partial<Settings> = {}): Settings | undefined {
  noteEntered(place, changes);
  return unfinishedSettings(place, { ...now, ...changes }, keysOf(...photos));
}

beforeEach(() => {
  vi.useFakeTimers({ toFake: ['Date'] });
  openTestPage();
  beginAccountScope({ actor_user_id: 1 });
});
afterEach(() => void vi.useRealTimers());

test.each<[string, TaskStatus[], Partial<Settings>, string, Settings | undefined]>([
  ['one is made', ['已完成', '提交失败'], {}, 'ca', ordered],
  ['one is being made', ['生成中'], {}, 'b', ordered],
  ['the user has entered the same again', ['已完成'], { wish: '保温杯' }, 'a', ordered],
  ['the user has entered all of it again', ['已完成'], ordered, 'a', undefined],
  ['the user has entered something else', ['已完成'], { wish: '台灯' }, 'a', undefined],
  ['the user has typed something and deleted it', ['已完成'], { wish: '' }, 'a', ordered],
  ['the user has chosen the first model again', ['已完成'], { model: 'old' }, 'a', undefined],
  ['other photos', ['已完成'], {}, 'd', undefined],
  ['nothing was made', ['提交失败', '待确认报价'], {}, 'a', undefined],
  ['all are made', ['已完成', '已完成', '已完成'], {}, 'a', undefined],
])('the settings of an order after a restart: %s', (_, states, changes, photos, expected) => {
  order(ordered, ...states);
  expect(restored(photos, first, changes)).toEqual(expected);
});

test('an order that was cut off counts as unfinished when its pictures have come since', () => {
  order(ordered, '生成中', '生成中', '生成中');
  vi.advanceTimersByTime(60_000);
  beginAccountScope({ actor_user_id: 1 });
  for (const { id } of loadGenerationTasks()) patchGenerationTask(id, { status: '已完成' });
  expect(restored('abc')).toEqual(ordered);
  vi.advanceTimersByTime(60_000);
  beginAccountScope({ actor_user_id: 1 });
  expect(restored('abc')).toBe(undefined);
});

test('an unfinished order outlasts others that are complete, were refused or have grown', () => {
  order(ordered, '已完成');
  for (const wish of ['1', '2', '3']) order({ model: 'new', wish }, '已完成', '已完成', '已完成');
  for (const wish of ['4', '5', '6']) order({ model: 'new', wish }, '提交失败');
  const grown: Settings = { model: 'new', wish: '7' };
  order(grown, '已完成');
  for (const end of [4, 5, 6, 7, 8]) rememberPress(place, grown, keysOf(...'abcdefgh'.slice(0, end))(grown));
  beginAccountScope({ actor_user_id: 1 });
  const keysOfFirst = (settings: Settings) => (settings.wish === grown.wish ? [] : keysOf('b')(settings));
  expect(unfinishedSettings(place, first, keysOfFirst)).toEqual(ordered);
});

test('the photos of another order bring back its own settings, but join those of the form without a change', () => {
  const other: Settings = { model: 'newer', wish: '台灯' };
  rememberPress(place, other, keysOf('d', 'e')(other));
  const [pictureKey = ''] = keysOf('d')(other);
  upsertGenerationTask(aTask({ id: 'd', page: 'white', status: '已完成', details: { pictureKey } }));
  order(ordered, '已完成');
  expect(restored('ab')).toEqual(ordered);
  expect(restored('abd', ordered)).toBe(undefined);
  expect(restored('d', ordered)).toEqual(other);
  expect(restored('a', other)).toEqual(ordered);
  // What is entered before the photos can be meant for them.
  expect(restored('d', ordered, { wish: '台灯' })).toEqual(other);
  expect(restored('a', other, { wish: '杯' })).toBe(undefined);
});

test('what was changed since the last order or restoration stays, also when it was set back', () => {
  order(ordered, '已完成');
  expect(restored('ab')).toEqual(ordered);
  expect(restored('ab', ordered, { wish: '' })).toBe(undefined);
  const other: Settings = { model: 'newer', wish: '台灯' };
  rememberPress(place, other, keysOf('d')(other));
  expect(restored('ab', other)).toEqual(ordered);
  // These photos could not even be uploaded.
  rememberPress(place, other, keysOf('a', 'b')(other));
  expect(restored('abc', other)).toBe(undefined);
  // The next form begins with what the window has kept of them.
  beginAccountScope({ actor_user_id: 1 });
  expect(restored('ab', { ...first, wish: other.wish })).toEqual(ordered);
});

test('what was entered no longer counts once the form has changed it', () => {
  order(ordered, '已完成');
  noteEntered(place, { wish: '台灯' });
  expect(restored('a')).toEqual(ordered);
});

test('of two unfinished orders for the same photos, the last one decides', () => {
  order(first, '已完成', '已完成', '已完成');
  order(ordered, '已完成', '提交失败');
  expect(restored('abd')).toEqual(ordered);
  order(first, '已完成', '提交失败');
  expect(restored('abd')).toBe(undefined);
});

test('a complete order leaves the photos of an earlier one unfinished', () => {
  order(ordered, '已完成', '提交失败');
  const other: Settings = { model: 'newer', wish: '台灯' };
  const [pictureKey = ''] = keysOf('d')(other);
  rememberPress(place, other, [pictureKey]);
  upsertGenerationTask(aTask({ id: 'd', page: 'white', status: '已完成', details: { pictureKey } }));
  beginAccountScope({ actor_user_id: 1 });
  expect(restored('dabc')).toEqual(ordered);
  expect(restored('d')).toBe(undefined);
});

test('settings come back also when the first ones ask for the same pictures and more', () => {
  order(ordered, '已完成', '提交失败');
  const keysOfSteps = ({ wish }: Settings) => [...keysOf('a', 'b')(ordered), wish ? '' : 'another step'];
  expect(unfinishedSettings(place, first, keysOfSteps)).toEqual(ordered);
});

test('of settings that ask for the same pictures and more, each photo brings its own back, and none what was added', () => {
  const stepsOf =
    (photos: string) =>
    ({ wish }: Settings) =>
      [...photos].flatMap((photo) => [...wish].map((step) => step + photo));
  const one: Settings = { model: 'new', wish: '1' };
  const two: Settings = { model: 'new', wish: '12' };
  for (const [photos, settings] of Object.entries({ ab: one, cd: two })) {
    const keys = stepsOf(photos)(settings);
    rememberPress(place, settings, keys);
    const [pictureKey = ''] = keys;
    upsertGenerationTask(aTask({ id: pictureKey, page: 'white', status: '已完成', details: { pictureKey } }));
  }
  beginAccountScope({ actor_user_id: 1 });
  expect(unfinishedSettings(place, first, stepsOf('c'))).toEqual(two);
  expect(unfinishedSettings(place, two, stepsOf('a'))).toEqual(one);
  noteEntered(place, { wish: '12' });
  for (const photos of ['ae', 'aef']) expect(unfinishedSettings(place, two, stepsOf(photos))).toBe(undefined);
});
