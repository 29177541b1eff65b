import { expect, test, vi } from 'vitest';
import { openTestPage } from '../../api/testing/openTestPage';
import { beginAccountScope } from '../../base/accountScope';
import {
  loadGenerationTasks,
  patchGenerationTask,
  upsertGenerationTask,
} from '../../tasks/records/generationTaskStore';
import type { TaskStatus } from '../../tasks/records/requestStage';
import { aTask } from '../../tasks/testing/aTask';
import { rememberPress, unfinishedSettings } from './lastPress';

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

test.each<[string, TaskStatus[], Partial<Settings>, string[], Settings | undefined]>([
  ['one is made', ['已完成', '提交失败'], {}, ['c', 'a'], ordered],
  ['one is being made', ['生成中'], {}, ['b'], ordered],
  ['the user has entered the same again', ['已完成'], { wish: '保温杯' }, ['a'], ordered],
  ['the user has entered something else', ['已完成'], { wish: '台灯' }, ['a'], undefined],
  ['other photos', ['已完成'], {}, ['d'], undefined],
  ['nothing was made', ['提交失败', '待确认报价'], {}, ['a'], undefined],
  ['all are made', ['已完成', '已完成', '已完成'], {}, ['a'], undefined],
  ['the form is as at the press', ['已完成'], ordered, ['a'], undefined],
])('the settings of an order after a restart: %s', (_, states, changes, photos, expected) => {
  openTestPage();
  beginAccountScope({ actor_user_id: 1 });
  order(ordered, ...states);
  const forms = { first, now: { ...first, ...changes } };
  expect(unfinishedSettings(place, forms, keysOf(...photos))).toEqual(expected);
});

test('an order that was cut off counts as unfinished when its pictures have come since', () => {
  vi.useFakeTimers({ toFake: ['Date'] });
  openTestPage();
  beginAccountScope({ actor_user_id: 1 });
  const settings = () => unfinishedSettings(place, { first, now: first }, keysOf('a', 'b', 'c'));
  order(ordered, '生成中', '生成中', '生成中');
  vi.advanceTimersByTime(60_000);
  beginAccountScope({ actor_user_id: 1 });
  for (const { id } of loadGenerationTasks()) patchGenerationTask(id, { status: '已完成' });
  expect(settings()).toEqual(ordered);
  vi.advanceTimersByTime(60_000);
  beginAccountScope({ actor_user_id: 1 });
  expect(settings()).toBe(undefined);
  vi.useRealTimers();
});

test('an unfinished order outlasts others that are complete, were refused or have grown', () => {
  openTestPage();
  beginAccountScope({ actor_user_id: 1 });
  order(ordered, '已完成');
  for (const wish of ['1', '2', '3']) order({ model: 'new', wish }, '已完成', '已完成', '已完成');
  for (const wish of ['4', '5', '6']) order({ model: 'new', wish }, '提交失败');
  const grown: Settings = { model: 'new', wish: '7' };
  order(grown, '已完成');
  for (const end of [4, 5, 6, 7, 8]) rememberPress(place, grown, keysOf(...'abcdefgh'.slice(0, end))(grown));
  beginAccountScope({ actor_user_id: 1 });
  const keysOfFirst = (settings: Settings) => (settings.wish === grown.wish ? [] : keysOf('b')(settings));
  expect(unfinishedSettings(place, { first, now: first }, keysOfFirst)).toEqual(ordered);
});

test('the photos of a second order bring back its own settings, unless the user has changed those of the first', () => {
  openTestPage();
  beginAccountScope({ actor_user_id: 1 });
  const other: Settings = { model: 'newer', wish: '台灯' };
  order(other, '已完成');
  order(ordered, '已完成');
  expect(unfinishedSettings(place, { first, now: first }, keysOf('a'))).toEqual(ordered);
  const keysOfOther = (settings: Settings) => (settings.wish === '台灯' ? keysOf('a')(settings) : []);
  for (const change of [{ wish: '杯' }, { model: 'newer' }])
    expect(unfinishedSettings(place, { first, now: { ...ordered, ...change } }, keysOfOther)).toBe(undefined);
  expect(unfinishedSettings(place, { first, now: ordered }, keysOfOther)).toEqual(other);
});

test('a photo of another order that joins those of the form changes none of their settings', () => {
  openTestPage();
  beginAccountScope({ actor_user_id: 1 });
  order(ordered, '已完成');
  const other: Settings = { model: 'newer', wish: '台灯' };
  const pictureKey = keysOf('d')(other)[0] ?? '';
  rememberPress(place, other, [pictureKey, ...keysOf('e')(other)]);
  upsertGenerationTask(aTask({ id: 'd', page: 'white', status: '已完成', details: { pictureKey } }));
  beginAccountScope({ actor_user_id: 1 });
  expect(unfinishedSettings(place, { first, now: first }, keysOf('a', 'b'))).toEqual(ordered);
  expect(unfinishedSettings(place, { first, now: ordered }, keysOf('a', 'b', 'd'))).toBe(undefined);
  expect(unfinishedSettings(place, { first, now: ordered }, keysOf('d'))).toEqual(other);
});

test('what was changed since the last order or restoration stays, also when it was set back', () => {
  openTestPage();
  beginAccountScope({ actor_user_id: 1 });
  order(ordered, '已完成');
  const settings = (now: Settings) => unfinishedSettings(place, { first, now }, keysOf('a', 'b'));
  expect(settings(first)).toEqual(ordered);
  expect(settings({ ...ordered, wish: '' })).toBe(undefined);
  const other: Settings = { model: 'newer', wish: '台灯' };
  rememberPress(place, other, keysOf('d')(other));
  expect(settings({ ...other, wish: '' })).toBe(undefined);
  expect(settings(other)).toEqual(ordered);
  // These photos could not even be uploaded.
  rememberPress(place, other, keysOf('a', 'b')(other));
  expect(settings(other)).toBe(undefined);
  // The next form begins with what the window has kept of them.
  rememberPress(place, other, keysOf('d')(other));
  beginAccountScope({ actor_user_id: 1 });
  expect(settings({ ...first, wish: other.wish })).toEqual(ordered);
});

test('settings of an order that the user has entered again are not kept for the photos of the next one', () => {
  openTestPage();
  beginAccountScope({ actor_user_id: 1 });
  const other: Settings = { model: 'newer', wish: '台灯' };
  for (const settings of [other, ordered, { model: 'newest', wish: '杯' }]) order(settings, '已完成');
  const keysOnlyOf = (own: Settings) => (settings: Settings) =>
    settings.wish === own.wish ? keysOf('a')(own) : [];
  expect(unfinishedSettings(place, { first, now: ordered }, keysOnlyOf(ordered))).toBe(undefined);
  expect(unfinishedSettings(place, { first, now: ordered }, keysOnlyOf(other))).toEqual(other);
});

test('of two orders for the same photos, the last one decides', () => {
  vi.useFakeTimers({ toFake: ['Date'] });
  openTestPage();
  beginAccountScope({ actor_user_id: 1 });
  const settings = () => unfinishedSettings(place, { first, now: first }, keysOf('a', 'b', 'd'));
  order(first, '已完成', '已完成', '已完成');
  vi.advanceTimersByTime(60_000);
  order(ordered, '已完成', '提交失败');
  expect(settings()).toEqual(ordered);
  vi.advanceTimersByTime(60_000);
  order(first, '已完成', '已完成', '已完成');
  expect(settings()).toBe(undefined);
  vi.useRealTimers();
});

test('settings come back also when the first ones ask for the same pictures and more', () => {
  openTestPage();
  beginAccountScope({ actor_user_id: 1 });
  order(ordered, '已完成', '提交失败');
  const keysOfSteps = ({ wish }: Settings) => [...keysOf('a', 'b')(ordered), wish ? '' : 'another step'];
  expect(unfinishedSettings(place, { first, now: first }, keysOfSteps)).toEqual(ordered);
});
