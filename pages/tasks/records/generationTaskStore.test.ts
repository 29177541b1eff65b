import { beforeEach, expect, it, vi } from 'vitest';
import type { PageKey } from '../../../contracts/values/pages';
import { memoryStorage, openTestPage } from '../../api/testing/openTestPage';
import { beginAccountScope, currentAccountScope, scopedStorageKey } from '../../base/accountScope';
import { surroundings } from '../../base/surroundings';
import { aTask } from '../testing/aTask';
import type { GenerationTask } from './GenerationTask';
import {
  acknowledgeLostTasks,
  expireTasksOfOtherAccounts,
  findAutoRestorableTask,
  GENERATION_TASK_STORAGE_KEY,
  hasLostTasks,
  loadGenerationTasks,
  mirrorPendingRecord,
  patchGenerationTask,
  patchGenerationTaskAfterSave,
  TASK_STORE_CHANGE_EVENT,
  upsertGenerationTask,
  writeGenerationTasks,
  writeTogether,
} from './generationTaskStore';
import type { TaskStatus } from './requestStage';
import { cacheResultImages } from './resultImageCache';
import { acquireBatchPollTask } from './taskClaims';

const HOUR = 3_600_000;
const NOW = Date.parse('2026-12-26T08:00:00.000Z');
const ago = (milliseconds: number) => new Date(NOW - milliseconds).toISOString();
const ids = () => loadGenerationTasks().map(({ id }) => id);
const signIn = (id: number) => beginAccountScope({ actor_user_id: id });

beforeEach(() => {
  vi.useFakeTimers({ now: NOW });
  openTestPage();
  signIn(1);
});

it('keeps settled requests for 48 hours, and others for as long as they are open', () => {
  const old = { createdAt: ago(48 * HOUR + 1), updatedAt: ago(48 * HOUR + 1) };
  const cases: [string, Partial<GenerationTask>][] = [
    ['just in time', { createdAt: ago(48 * HOUR), status: '已完成' }],
    ['no date', { createdAt: 'x', status: '已完成' }],
    ['running', { ...old, taskId: 'image_1', status: '生成中' }],
    ['maybe sent', { ...old, generationSubmissionState: 'unknown', status: '等待恢复' }],
    ['asking failed', { ...old, taskId: 'image_2', status: '状态查询暂不可用' }],
    ['not saved yet', { ...old, taskId: 'image_3', status: '保存部分失败' }],
    ['not saved yet either', { ...old, taskId: 'image_4', status: '生成完成' }],
    [
      'made again from it',
      { ...old, status: '已完成', details: { replaySourceTaskId: 'in a batch that was continued later' } },
    ],
    ['in a batch that was continued later', { ...old, status: '已完成', generationBatchId: 'just in time' }],
    ['finished', { ...old, taskId: 'image_5', status: '已完成' }],
    // Only a damaged record is.
    [
      'made again from itself',
      { ...old, status: '已完成', details: { replaySourceTaskId: 'made again from itself' } },
    ],
    ['failed', { ...old, taskId: 'image_6', status: '生成失败' }],
    ['never sent', { ...old, generationSubmissionState: 'unconfirmed', status: '待确认报价' }],
    ['refused', { ...old, generationSubmissionState: 'rejected', status: '提交失败' }],
    ['given up', { ...old, generationSubmissionState: 'support_required', status: '结果待确认' }],
  ];
  surroundings.storage.setItem(
    scopedStorageKey(GENERATION_TASK_STORAGE_KEY),
    JSON.stringify(cases.map(([id, task]) => aTask({ id, ...task }))),
  );
  const kept = cases.slice(0, 9).map(([id]) => id);
  expect(ids()).toEqual(kept);
  expect(surroundings.storage.getItem(scopedStorageKey(GENERATION_TASK_STORAGE_KEY))).not.toContain(
    'refused',
  );
});

it('drops the oldest of more than 120 records, but no open one', () => {
  const task = (place: number) =>
    aTask({
      id: `t${place}`,
      updatedAt: ago(place * 1000),
      status: place === 125 ? '生成中' : '已完成',
      taskId: 'image_1',
    });
  writeGenerationTasks(Array.from({ length: 130 }, (_, place) => task(129 - place)));
  expect(ids()).toEqual([...Array.from({ length: 120 }, (_, place) => `t${place}`), 't125']);
});

it('a large batch takes no newest results of the other pages, and refused requests go first', () => {
  const made = (page: PageKey, count: number, status: TaskStatus = '已完成') =>
    Array.from({ length: count }, (_, place) =>
      aTask({
        id: `${page}-${status}-${place}`,
        page,
        taskId: status === '提交失败' ? undefined : 'image_1',
        status,
      }),
    );
  const counts = (...names: string[]) =>
    names.map((name) => ids().filter((id) => id.startsWith(name)).length);
  const others = [...made('multi_image', 2), ...made('outfit_batch', 25), ...made('buyer_show', 1)];
  writeGenerationTasks([...made('white', 120, '生成中'), ...others]);
  expect(counts('white', 'multi_image', 'outfit_batch', 'buyer_show')).toEqual([120, 2, 20, 1]);
  writeGenerationTasks([...made('white', 40, '提交失败'), ...made('white', 90), ...others]);
  expect(counts('white-提交失败', 'white-已完成', 'outfit_batch')).toEqual([2, 90, 25]);
});

/** Of four images, one is made, one refused, and one refused and made again. */
function imageSet(place: number): GenerationTask[] {
  const id = `set${place}`;
  const child = (image: number, name: string, fields: Partial<GenerationTask>) =>
    aTask({
      ...{
        id: `${id}-${name}`,
        generationBatchId: id,
        taskId: undefined,
        updatedAt: ago(place * 1000 + 500),
      },
      ...fields,
      details: { 结果序号: `${image}/3`, ...fields.details },
    });
  const parent = { taskId: undefined, updatedAt: ago(place * 1000), generationBatchId: id };
  return [
    aTask({ ...parent, id, status: '部分成功' }),
    child(3, 'again', {
      ...{ generationBatchId: undefined, taskId: 'image_2', status: '已完成' },
      details: { replaySourceTaskId: `${id}-refused too` },
    }),
    child(1, 'made', { taskId: 'image_1', status: '已完成' }),
    child(2, 'refused', { status: '提交失败' }),
    child(3, 'refused too', { status: '提交失败' }),
  ];
}
const idsOf = (tasks: readonly GenerationTask[]) => tasks.map(({ id }) => id);

it('an image set leaves the full list as a whole, and stays when it is continued', () => {
  const sets = Array.from({ length: 30 }, (_, place) => imageSet(place));
  writeGenerationTasks(sets.flat());
  expect(ids().sort()).toEqual(idsOf(sets.slice(0, 24).flat()).sort());

  const oldest = sets[23] ?? [];
  const next = aTask({ id: 'next', generationBatchId: 'set23', status: '提交中' });
  writeGenerationTasks([next, ...loadGenerationTasks()]);
  expect(ids()).toEqual(expect.arrayContaining([...idsOf(oldest), 'next']));
});

it('a picture that was made again and again takes no more room than others', () => {
  const again = Array.from({ length: 150 }, (_, place) =>
    aTask({ id: `again${place}`, status: '已完成', details: { replaySourceTaskId: 'first' } }),
  );
  writeGenerationTasks([...again, aTask({ id: 'first', status: '已完成' })]);
  expect(ids()).toHaveLength(120);
});

it('of the refusals of an image, only the last one stays in place of finished requests', () => {
  const made = Array.from({ length: 100 }, (_, place) => aTask({ id: `made${place}`, status: '已完成' }));
  const refused = Array.from({ length: 100 }, (_, place) =>
    aTask({
      ...{ id: `refused${place}`, generationBatchId: 'set0', taskId: undefined, status: '提交失败' },
      ...{ updatedAt: ago(place), details: { 结果序号: `${(place % 2) + 1}/3` } },
    }),
  );
  writeGenerationTasks([...imageSet(0), ...refused, ...made]);
  expect(ids()).toEqual(expect.arrayContaining([...idsOf(made), 'set0', 'refused0', 'refused1']));
});

it('keeps requests that wait for their turn, and the finished requests of an open press', () => {
  const child = (id: string, status: TaskStatus) =>
    aTask({ id, status, taskId: id, details: { parentRequestId: 'press' } });
  const waiting = aTask({ id: 'waiting', generationSubmissionState: 'unconfirmed' });
  acquireBatchPollTask('waiting');
  const later = Array.from({ length: 120 }, (_, place) => aTask({ id: `t${place}`, status: '已完成' }));
  const earlier = [
    waiting,
    aTask({ id: 'press' }),
    child('done', '已完成'),
    child('open', '生成中'),
    aTask({ id: 'gone' }),
  ];
  writeGenerationTasks([...later, ...earlier]);
  expect(ids().slice(120)).toEqual(['waiting', 'press', 'done', 'open']);
});

it("keeps all lines of each batch label's last changed group, until the whole group has expired", () => {
  const group = (name: string, workspace: string, age: number) =>
    Array.from({ length: 130 }, (_, line) =>
      aTask({
        id: `${name}-${line}`,
        page: 'batch',
        workspace,
        status: '已完成',
        updatedAt: ago(age),
        createdAt: ago(line ? age : 0),
      }),
    );
  const groups = () =>
    ['new', 'old', 'video'].map((name) => ids().filter((id) => id.startsWith(name)).length);
  writeGenerationTasks([
    ...group('old', '详情页图片', 2 * HOUR),
    ...group('video', '视频生成', 3 * HOUR),
    ...group('new', '详情页图片', HOUR),
  ]);
  expect(groups()).toEqual([130, 0, 130]);
  vi.advanceTimersByTime(48 * HOUR);
  expect(groups()).toEqual([130, 0, 130]);
  vi.advanceTimersByTime(1);
  expect(groups()).toEqual([0, 0, 0]);
});

it('keeps every picture of the last package run, with what its products had before', () => {
  const run = (name: string, start: string, count: number, folderOf: (place: number) => string) =>
    Array.from({ length: count }, (_, place) =>
      aTask({
        id: `${name}-${place}`,
        page: 'product_package',
        status: '已完成',
        details: { packageCreatedAt: start, packageRootDir: folderOf(place) },
      }),
    );
  const counts = () =>
    ['last', 'large', 'old'].map((name) => ids().filter((id) => id.startsWith(name)).length);
  writeGenerationTasks([
    ...Array.from({ length: 120 }, (_, place) => aTask({ id: `t${place}`, status: '已完成' })),
    ...run('old', ago(3 * HOUR), 10, () => '/old'),
    ...run('large', ago(2 * HOUR), 140, (place) => `/large-${place}`),
    ...run('last', ago(HOUR), 1, () => '/large-7'),
  ]);
  expect(counts()).toEqual([1, 140, 0]);
});

it('keeps a new record in a full list after the clock was set back', () => {
  writeGenerationTasks(
    Array.from({ length: 120 }, (_, place) => aTask({ id: `t${place}`, status: '已完成' })),
  );
  vi.setSystemTime(NOW - 8 * HOUR);
  upsertGenerationTask(aTask({ id: 'new' }));
  expect(ids().slice(0, 2)).toEqual(['new', 't0']);
});

it.each<[string, (text: string) => string, string, boolean]>([
  ['its last character is cut off', (text) => text.slice(0, -1), 'abc', false],
  ['it ends inside a record', (text) => text.slice(0, -20), 'ab', true],
  ['it ends after a comma', (text) => text.slice(0, text.indexOf('{"id":"c"')), 'ab', true],
  ['its beginning is cut off', (text) => text.slice(9), 'bc', true],
  ['a quote in the middle is lost', (text) => text.replace('"id":"b"', '"id":"b'), 'ac', true],
  ['nothing is left', () => '', '', true],
  ['it is no list', () => '7', '', true],
])('recovers the complete records of a list when %s', (_, damage, kept, hasLosses) => {
  const message = 'a "quoted" },{"brace\\';
  writeGenerationTasks([...'abc'].map((id) => aTask({ id, message, details: { 模型: 'x' } })));
  const { storage } = surroundings;
  const key = scopedStorageKey(GENERATION_TASK_STORAGE_KEY);
  const damaged = damage(storage.getItem(key) ?? '');
  storage.setItem(key, damaged);
  expect(ids().join('')).toBe(kept);

  openTestPage(storage);
  upsertGenerationTask(aTask({ id: 'd' }));
  expect([ids().join(''), hasLostTasks(), storage.getItem(`${key}:damaged`)]).toEqual([
    `d${kept}`,
    hasLosses,
    damaged,
  ]);
  acknowledgeLostTasks();
  expect(hasLostTasks()).toBe(false);
});

it.each<[string, string, (text: string) => string | null, string, boolean]>([
  ['its array is cut short', '', (text) => text.slice(0, 3), 'abc', false],
  ['its array is garbled', '', () => 'x', 'abc', true],
  ['a record is cut short', ':item:2', (text) => text.slice(0, -1), 'ac', true],
  ['a record is missing', ':item:2', () => null, 'ac', true],
])('recovers the complete records of a long list when %s', (_, suffix, damage, kept, hasLosses) => {
  writeGenerationTasks([...'abc'].map((id) => aTask({ id, message: 'x'.repeat(20_000) })));
  const { storage } = openTestPage(surroundings.storage);
  const key = scopedStorageKey(GENERATION_TASK_STORAGE_KEY) + suffix;
  const damaged = damage(storage.getItem(key) ?? '');
  if (damaged === null) storage.removeItem(key);
  else storage.setItem(key, damaged);
  expect(ids().sort().join('')).toBe(kept);
  openTestPage(storage);
  expect([ids().sort().join(''), hasLostTasks()]).toEqual([kept, hasLosses]);
});

it('shows the end of a request that took days, in the list and to its journal', () => {
  const createdAt = ago(72 * HOUR);
  upsertGenerationTask(aTask({ id: 'own', taskId: 'image_1', status: '生成中', createdAt }));
  patchGenerationTask('own', { status: '已完成' });
  const entry = aTask({ id: 'journal', taskId: 'v2_1', status: '生成中', createdAt, updatedAt: createdAt });
  mirrorPendingRecord(entry);
  mirrorPendingRecord({ ...entry, status: '已完成' });
  vi.advanceTimersByTime(47 * HOUR);
  mirrorPendingRecord({ ...entry, status: '已完成' });
  vi.advanceTimersByTime(47 * HOUR);
  expect(loadGenerationTasks()).toMatchObject([
    { id: 'journal', status: '已完成', details: { outfitOriginalCreatedAt: createdAt } },
  ]);
  expect(entry.createdAt).toBe(createdAt);
});

it('leaves a day to see what has ended', () => {
  const task = aTask({ id: 'a', taskId: 'image_1', status: '生成中', createdAt: ago(47 * HOUR) });
  upsertGenerationTask(task);
  patchGenerationTask('a', { status: '已完成' });
  // Its journal says so too, and knows only its first date.
  upsertGenerationTask({ ...task, status: '已完成' });
  vi.advanceTimersByTime(24 * HOUR);
  expect(ids()).toEqual(['a']);
});

it('merges changes, removes what is named without a value, and says so', () => {
  const onChange = vi.fn();
  surroundings.events.addEventListener(TASK_STORE_CHANGE_EVENT, onChange);
  upsertGenerationTask(aTask({ id: 'a', updatedAt: ago(5), message: 'm', chargedPoints: '2' }));
  expect(loadGenerationTasks()).toMatchObject([{ updatedAt: ago(5), storageAccountScope: 'actor-1' }]);
  patchGenerationTask('a', { message: undefined, taskId: 'image_9', updatedAt: ago(9) });
  patchGenerationTask('missing', { message: 'x' });
  const [task] = loadGenerationTasks();
  expect(task).toMatchObject({ chargedPoints: '2', taskId: 'image_9', updatedAt: ago(0) });
  expect(task).not.toHaveProperty('message');
  expect(onChange).toHaveBeenCalledTimes(2);
});

it('keeps 12 result addresses that can still be shown later', () => {
  const links = Array.from({ length: 13 }, (_, place) => `https://r.test/${place}`);
  const dropped = ['data:image/png;base64,AA', `https://r.test/${'x'.repeat(8192)}`];
  upsertGenerationTask(aTask({ id: 'a', resultImages: [...dropped, 'D:\\out\\1.png', ...links] }));
  upsertGenerationTask(aTask({ id: 'b', resultImages: dropped }));
  const [b, a] = loadGenerationTasks();
  expect(a?.resultImages).toEqual(['D:\\out\\1.png', ...links.slice(0, 11)]);
  expect(b).not.toHaveProperty('resultImages');
});

it("never writes one account's request into another's list", () => {
  const first = currentAccountScope();
  const saving = { ownerKey: 1, details: { 自动保存: '保存中' } };
  upsertGenerationTask(aTask({ id: 'a', ...saving }));
  upsertGenerationTask(aTask({ id: 'b', ...saving }));
  expect(patchGenerationTaskAfterSave('b', 1, first, { details: { 自动保存: '成功' } })).toBe(true);
  const [mine] = loadGenerationTasks();
  signIn(2);
  patchGenerationTask('a', { status: '已完成' });
  if (mine) upsertGenerationTask(mine);
  if (mine) writeGenerationTasks([mine]);
  expect(ids()).toEqual([]);
  expect(patchGenerationTaskAfterSave('a', 2, first, {})).toBe(false);
  expect(patchGenerationTaskAfterSave('b', 1, first, {})).toBe(false);
  expect(patchGenerationTaskAfterSave('a', 1, first, { details: { 自动保存: '失败' } })).toBe(true);
  expect(ids()).toEqual([]);
  signIn(1);
  expect(loadGenerationTasks().map((task) => task.details)).toEqual([
    { 自动保存: '成功' },
    { 自动保存: '失败' },
  ]);
});

it('removes the expired records of an account that no longer signs in, but no open one', () => {
  upsertGenerationTask(aTask({ id: 'finished', status: '已完成' }));
  upsertGenerationTask(aTask({ id: 'running', taskId: 'image_1', status: '生成中' }));
  const key = scopedStorageKey(GENERATION_TASK_STORAGE_KEY);
  vi.advanceTimersByTime(49 * HOUR);
  signIn(2);
  expireTasksOfOtherAccounts();
  expect(JSON.parse(surroundings.storage.getItem(key) ?? '')).toMatchObject([{ id: 'running' }]);
});

it('survives a full and an unreadable storage', () => {
  upsertGenerationTask(aTask({ id: 'a' }));
  const stored = surroundings.storage;
  const onChange = vi.fn();
  const full = () => {
    throw new Error('QuotaExceededError');
  };
  openTestPage({ ...stored, setItem: full }).events.addEventListener(TASK_STORE_CHANGE_EVENT, onChange);
  upsertGenerationTask(aTask({ id: 'b' }));
  expect(ids()).toEqual(['a']);
  expect(onChange).not.toHaveBeenCalled();
  openTestPage(memoryStorage(new Map([[scopedStorageKey(GENERATION_TASK_STORAGE_KEY), '{']])));
  expect(ids()).toEqual([]);
});

it('writes and announces many new records at once', () => {
  const setItem = vi.spyOn(surroundings.storage, 'setItem');
  const onChange = vi.fn();
  surroundings.events.addEventListener(TASK_STORE_CHANGE_EVENT, onChange);
  const written = writeTogether(() =>
    ['a', 'b', 'c'].map((id) => upsertGenerationTask(aTask({ id, status: '上传素材' }))),
  );
  expect([written, setItem.mock.calls.length, onChange.mock.calls.length]).toEqual([
    [true, true, true],
    1,
    1,
  ]);
  patchGenerationTask('b', { status: '生成中' });
  expect(ids().sort()).toEqual(['a', 'b', 'c']);
  expect(setItem).toHaveBeenCalledTimes(2);
});

it('gathers word of progress, and stores it with the next change that has to be stored', () => {
  const tasks = ['a', 'b', 'c'].map((id) => aTask({ id, taskId: `image_${id}`, status: '生成中' }));
  writeGenerationTasks(tasks);
  const setItem = vi.spyOn(surroundings.storage, 'setItem');
  const onChange = vi.fn();
  surroundings.events.addEventListener(TASK_STORE_CHANGE_EVENT, onChange);
  const progress = (id: string) => loadGenerationTasks().find((task) => task.id === id)?.progress;
  for (const { id } of tasks) patchGenerationTask(id, { progress: 50, message: '50%' });
  expect([progress('c'), setItem.mock.calls.length, onChange.mock.calls.length]).toEqual([50, 0, 0]);
  vi.advanceTimersByTime(1_000);
  expect([setItem.mock.calls.length, onChange.mock.calls.length]).toEqual([0, 1]);
  vi.advanceTimersByTime(9_000);
  expect([setItem.mock.calls.length, onChange.mock.calls.length]).toEqual([1, 1]);

  patchGenerationTask('a', { progress: 60 });
  patchGenerationTask('b', { generationSubmissionState: 'unknown' });
  expect(setItem).toHaveBeenCalledTimes(2);
  expect(setItem.mock.lastCall?.[1]).toContain('"progress":60');
  vi.advanceTimersByTime(10_000);
  expect(setItem).toHaveBeenCalledTimes(2);

  // Another window has written: what it says counts.
  patchGenerationTask('a', { progress: 70 });
  const [key = '', text = ''] = setItem.mock.lastCall ?? [];
  surroundings.storage.setItem(key, text.replace('"progress":60', '"progress":65'));
  vi.advanceTimersByTime(10_000);
  expect([progress('a'), setItem.mock.calls.length]).toEqual([65, 3]);
});

it('offers a page what it was working on or has just shown', () => {
  const task = { page: 'white', status: '已完成' } as const;
  upsertGenerationTask(aTask({ id: 'shown', ...task, taskId: 'image_1', resultIndex: 1 }));
  upsertGenerationTask(aTask({ id: 'done', ...task }));
  expect(findAutoRestorableTask('white', 'domestic')).toBeUndefined();
  cacheResultImages('image_1', ['https://r.test/1'], 'actor-1');
  expect(findAutoRestorableTask('white', 'domestic')).toBeUndefined();
  cacheResultImages('image_1', ['https://r.test/1', 'https://r.test/2']);
  expect(findAutoRestorableTask('white', 'domestic')?.id).toBe('shown');
  expect(findAutoRestorableTask('white', 'crossBorder')).toBeUndefined();
});
