import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { memoryStorage, openTestPage } from '../../api/testing/openTestPage';
import { beginAccountScope } from '../../base/accountScope';
import { StoredList } from '../../base/StoredList';
import { storageKeys } from '../../base/storageKeys';
import { holdReserve, RESERVE_KEYS } from '../../base/storageReserve';
import { surroundings } from '../../base/surroundings';
import { forgetWhenFull, withRoom, writeIfRoom } from '../../base/writeIfRoom';
import {
  expireTasksOfOtherAccounts,
  GENERATION_TASK_STORAGE_KEY,
  loadGenerationTasks,
  pageHistory,
  upsertGenerationTask,
} from '../../tasks/records/generationTaskStore';
import { keepMadePictures, madePictures } from '../../tasks/records/madePictures';
import type { TaskStatus } from '../../tasks/records/requestStage';
import { retainTasks } from '../../tasks/records/taskRetention';
import { aTask } from '../../tasks/testing/aTask';
import { forgetFinishedWork } from './forgetFinishedWork';
import { isUnfinished, pressesWith, rememberPress } from './lastPress';

const place = ['white', 'domestic'] as const;
const values = new Map<string, string>();
let room: number;
const used = () => [...values.values()].reduce((sum, text) => sum + text.length, 0);

/** Each picture is named by its letter, and has a record of some size. */
function order(pictures: string, status: TaskStatus = '已完成'): void {
  rememberPress(place, {}, () => [...pictures]);
  for (const pictureKey of pictures) {
    const details = { pictureKey, prompt: '杯'.repeat(1_000) };
    upsertGenerationTask(aTask({ id: pictureKey, page: 'white', taskId: pictureKey, status, details }));
  }
  vi.advanceTimersByTime(60_000);
}

/** Per order, whether the form would go on with it. */
const remembered = (...orders: string[]) =>
  orders.map((pictures) =>
    pressesWith(place, () => [...pictures]).map((press) => isUnfinished(press, pageHistory(...place))),
  );
const made = () => madePictures(...place).map(({ id }) => id);
const signIn = (id: number) => beginAccountScope({ actor_user_id: id });

beforeEach(() => {
  vi.useFakeTimers({ toFake: ['Date'] });
  values.clear();
  room = Infinity;
  const storage = memoryStorage(values);
  const setItem = (key: string, text: string) => {
    if (used() + text.length - (values.get(key)?.length ?? 0) > room) throw new Error('QuotaExceededError');
    storage.setItem(key, text);
  };
  openTestPage({ ...storage, setItem });
  forgetWhenFull(forgetFinishedWork);
  signIn(1);
});
afterEach(() => {
  forgetWhenFull(() => false);
  vi.useRealTimers();
});

test('full storage first forgets finished records, of the account that was away longest', () => {
  order('ab');
  order('c', '生成中');
  signIn(2);
  order('d');
  signIn(3);
  order('e');
  // Not a character is free, and the open page needs its own records.
  for (const key of RESERVE_KEYS) values.delete(key);
  room = used();
  const release = retainTasks((tasks) => tasks);
  expect(writeIfRoom('draft', 'x'.repeat(500))).toBe(true);
  release();
  const left = [1, 2, 3].map((account) => {
    signIn(account);
    return [loadGenerationTasks().map(({ id }) => id), made()];
  });
  expect(left).toEqual([
    [['c'], ['b', 'a']],
    [['d'], []],
    [['e'], []],
  ]);
  signIn(1);
  expect(remembered('ab', 'c')).toEqual([[false], [true]]);
});

test('the requests of a package stay together, since its report names them all', () => {
  const details = { packageRootDir: '/mug' };
  for (const [id, status] of [
    ['a', '已完成'],
    ['b', '生成中'],
    ['c', '已完成'],
  ] as const)
    upsertGenerationTask(
      aTask({ id, page: 'product_package', taskId: id, status, details: id === 'c' ? {} : details }),
    );
  signIn(2);
  room = used();
  writeIfRoom('draft', 'x');
  signIn(1);
  expect(loadGenerationTasks().map(({ id }) => id)).toEqual(['b', 'a']);
});

test('then it forgets old pictures with their orders, but none of an unfinished order', () => {
  // Their form is kept, too, and would order them again.
  const outfits = Array.from({ length: 100 }, (_, place) => {
    const [id, details] = [`outfit-${place}`, { pictureKey: `outfit-${place}` }];
    return aTask({ id, page: 'outfit_batch', taskId: id, status: '已完成', details });
  });
  keepMadePictures(outfits, []);
  order('a');
  order('b');
  order('cd');
  upsertGenerationTask(aTask({ id: 'd', page: 'white', status: '生成失败' }));
  order('e');
  keepMadePictures(loadGenerationTasks(), []);
  signIn(2);
  order('f');
  room = used();
  const size = () => values.get('draft')?.length ?? 0;
  while (writeIfRoom('draft', 'x'.repeat(size() + 100)));
  signIn(1);
  expect(size()).toBeGreaterThan(0);
  expect(made()).toEqual(['c']);
  expect(madePictures('outfit_batch', 'domestic')).toHaveLength(100);
  expect(remembered('a', 'b', 'cd', 'e')).toEqual([[], [], [true], []]);
});

test.each<[string, () => boolean]>([
  ['a text', () => writeIfRoom('templates', 'x'.repeat(room))],
  [
    'a list',
    () =>
      withRoom(() =>
        new StoredList('list').write(
          Array(100)
            .fill(0)
            .map((_, id) => `{"id":${id},"a":"${'x'.repeat(500)}"}`),
        ),
      ),
  ],
  ['the reserve', holdReserve],
])('%s that can never fit forgets nothing', (_, write) => {
  order('ab');
  keepMadePictures(loadGenerationTasks(), []);
  signIn(2);
  order('c');
  signIn(3);
  for (const key of RESERVE_KEYS) values.delete(key);
  room = used() + 1_000;
  const before = new Map(values);
  expect(write()).toBe(false);
  expect(values).toEqual(before);
});

test('full storage keeps no damaged list of another account from being repaired', () => {
  order('ab');
  const [key = ''] = storageKeys(GENERATION_TASK_STORAGE_KEY);
  values.set(key, `${values.get(key)?.slice(0, -1)},{"i`);
  room = used();
  openTestPage(surroundings.storage);
  signIn(2);
  expireTasksOfOtherAccounts();
  signIn(1);
  expect(remembered('ab')).toEqual([[false]]);
});

test('a picture that finds no room takes that of older ones', () => {
  const keep = (id: string) => {
    vi.advanceTimersByTime(60_000);
    keepMadePictures([aTask({ id, page: 'white', status: '已完成', details: { pictureKey: id } })], []);
  };
  [...'abcdef'].forEach(keep);
  for (const key of RESERVE_KEYS) values.delete(key);
  room = used();
  keep('g');
  expect(made()).toEqual(['g', 'f', 'e', 'd']);
});

test('what forms remember may use the reserve', () => {
  forgetWhenFull(() => false);
  holdReserve();
  room = used();
  rememberPress(place, {}, () => ['a']);
  keepMadePictures([aTask({ id: 'b', page: 'white', status: '已完成', details: { pictureKey: 'b' } })], []);
  expect([remembered('a'), made()]).toEqual([[[true]], ['b']]);
  expect(RESERVE_KEYS.every((key) => values.has(key))).toBe(false);
});
