/*
 * Checks how `settleLegacyTask` turns a final reply into a stored record and saved pictures. Each
 * test stores one record, settles it against a hand-made reply and reads the record back from the
 * store, so what counts is what a later try would find. Fake timers stand in for the minutes
 * between tries, and a fake host plays the saving and the cutting of collages. Tests that settle
 * repeatedly pass `current()` each time, since the record carries the state from one try to the
 * next.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { ACCOUNT_QUOTA_CHANGED_EVENT } from '../../api/quotaChange';
import { openTestPage } from '../../api/testing/openTestPage';
import { beginAccountScope } from '../../base/accountScope';
import { surroundings } from '../../base/surroundings';
import type { GenerationTask } from '../records/GenerationTask';
import { loadGenerationTasks, upsertGenerationTask } from '../records/generationTaskStore';
import { loadCachedResultImages } from '../records/resultImageCache';
import { TaskUnderway } from '../records/TaskUnderway';
import { aTask } from '../testing/aTask';
import { fakeSaving } from '../testing/fakeSaving';
import { type SettleOptions, settleLegacyTask } from './settleLegacyTask';

const links = (count: number) => Array.from({ length: count }, (_, place) => `https://r.test/${place}`);
/**
 * `fields` come last and can add to or replace the status and the links.
 */
const done = (count: number, fields = {}) => ({ data: { status: 2, result_urls: links(count), ...fields } });

/** A host that cuts every collage into the tiles that are asked for, anew each time. */
const sliceGeneratedImage = vi.fn(async ({ displayOutputCount }: { displayOutputCount: number }) => {
  // The running call is already counted, so the first cut yields tiles named `1-0`, `1-1` and so
  // on, and a second cut `2-0`. The names thus show which cut a tile came from.
  const cut = sliceGeneratedImage.mock.calls.length;
  const previewUrls = Array.from(
    { length: displayOutputCount },
    (_, place) => `orvx-local://${cut}-${place}`,
  );
  return { ok: true, previewUrls };
});
let host: ReturnType<typeof fakeSaving>;

beforeEach(() => {
  vi.useFakeTimers();
  openTestPage();
  beginAccountScope({ actor_user_id: 1 });
  // Clears the call count, on which the tile names depend, but keeps the implementation.
  sliceGeneratedImage.mockClear();
  host = fakeSaving({ sliceGeneratedImage });
});

const current = () => {
  const [task] = loadGenerationTasks();
  if (!task) throw new Error('No record');
  return task;
};
/**
 * Reads the record back, so the test starts from what the store has made of it.
 */
function stored(fields: Partial<GenerationTask>) {
  upsertGenerationTask(aTask({ taskId: 'image_1', status: '生成中', outputDir: '/out', ...fields }));
  return current();
}
const settle = async (task: GenerationTask, reply: unknown, options?: SettleOptions) =>
  (await settleLegacyTask(new TaskUnderway(task), reply, options)).step;

/**
 * Carries a link although it has failed, to show that such a picture is left alone unless the user
 * asks for it.
 */
const failed = { data: { status: 3, message: '生成失败或超时，预扣积分已返还。', result_urls: links(1) } };

// Each row gives the record's fields, the reply, the fields expected afterwards and the options.
// For the shared price, 8 points over 4 pictures leave "2" for the record that holds one of them.
// The picture that was sent is recognised in spite of its `?signed`, because addresses are
// compared without their query.
test.each<[string, Partial<GenerationTask>, unknown, Partial<GenerationTask>, SettleOptions?]>([
  [
    'is saved',
    { outputCount: 2 },
    done(2, { charged_points: 3 }),
    { status: '已完成', message: '已自动保存 2 张图片', chargedPoints: '3' },
  ],
  ['is saved in part', { outputCount: '4' }, done(2), { status: '部分完成', message: '已生成并保存 2/4 张' }],
  [
    'shares its price',
    { resultIndex: 1 },
    done(4, { charged_points: 8 }),
    { status: '已完成', chargedPoints: '2' },
  ],
  ['has failed, whatever it left', {}, failed, { status: '生成失败', progress: 100 }],
  [
    'keeps what a failure left, when the user asks for it',
    {},
    failed,
    { status: '生成失败', message: '生成失败，预扣积分已返还；已自动保存 1 张图片' },
    { byUser: true },
  ],
  ['is cut', { page: 'product' }, done(1), { status: '已完成', message: '已自动保存 4 张图片' }],
  ['waits for late results', {}, done(0), { status: '等待恢复', message: '结果同步中' }],
  [
    'takes no picture that it sent for its result',
    { regenerateRequest: { submitMethod: 'white_bg', payload: { urls: links(1) } } },
    { data: { status: 2, image_urls: [`${links(1)[0]}?signed`] } },
    { status: '等待恢复', message: '结果同步中' },
  ],
  [
    'waits for its own reply, and takes no charge from another',
    { chargedPoints: '3' },
    done(1, { task_id: 'image_2', charged_points: 9 }),
    { status: '等待恢复', message: '结果同步中', chargedPoints: '3' },
  ],
])('a finished task %s', async (_, task, reply, expected, options) => {
  await settle(stored(task), reply, options);
  expect(current()).toMatchObject(expected);
});

// With 4 pictures ordered, 4 results mean no refund; 2 results or a failure announce one change
// each.
test.each([
  ['all pictures', done(4), 0],
  ['some of the pictures', done(2), 1],
  ['no picture', failed, 1],
])('the balance is read again for a refund, when a task brings %s', async (_, reply, times) => {
  const onQuotaChange = vi.fn();
  surroundings.events.addEventListener(ACCOUNT_QUOTA_CHANGED_EVENT, onQuotaChange);
  await settle(stored({ outputCount: '4' }), reply);
  expect(onQuotaChange).toHaveBeenCalledTimes(times);
});

test('a finished task whose pictures never come ends, so that they can be ordered again', async () => {
  stored({});
  // Ten tries, a minute apart, still wait. The eleventh comes ten minutes after the first and
  // gives up.
  for (let minute = 0; minute < 10; minute++) {
    expect(await settle(current(), done(0))).toBe('waiting');
    vi.advanceTimersByTime(60_000);
  }
  expect(await settle(current(), done(0))).toBe('failed');
  expect(current()).toMatchObject({ status: '生成失败', message: '服务端已完成，但未返回结果链接' });
});

test('pictures that could not be saved yet are still saved when the service no longer names them', async () => {
  host.refuse('/out');
  expect(await settle(stored({}), done(1))).toBe('unsaved');
  // Eleven minutes are longer than the ten after which a task without results is given up. The
  // addresses kept from the first reply prevent that here.
  for (let minute = 0; minute < 11; minute++) {
    vi.advanceTimersByTime(60_000);
    expect(await settle(current(), done(0))).toBe('unsaved');
  }
  // Without arguments the host refuses nothing any more.
  host.refuse();
  vi.advanceTimersByTime(300_000);
  expect(await settle(current(), done(0))).toBe('saved');
});

test('an incomplete save is continued until nothing is missing, also across a restart', async () => {
  host.refuse('https://r.test/1');
  const task = stored({ outputCount: 2 });
  expect(await settle(task, done(2))).toBe('unsaved');
  expect(current()).toMatchObject({ status: '保存部分失败', message: '本地保存部分失败：已保存 1/2' });

  // Two more tries follow with no time between them, yet the host has seen only two requests in
  // all: the second of these tries didn't reach it.
  vi.advanceTimersByTime(10_000);
  await settle(current(), done(2));
  await settle(current(), done(2));
  expect(host.requests).toHaveLength(2);
  expect(current().status).toBe('保存部分失败');

  // A new page on the same storage plays the restart.
  openTestPage(surroundings.storage);
  host.refuse();
  expect(await settle(current(), done(2))).toBe('saved');
  // Two files in total show that the picture saved before the restart wasn't written again.
  expect(host.saved).toHaveLength(2);
  expect(current()).toMatchObject({ status: '已完成', details: { 已保存路径: host.saved.join('\n') } });
  expect(loadCachedResultImages('image_1')).toHaveLength(2);
});

test('a retry uses the tiles of the last try, and cuts the collage again when one is missing', async () => {
  const tiles = ['orvx-local://1-0', 'orvx-local://1-1', 'orvx-local://1-2', 'orvx-local://1-3'];
  // Fails for each picture, so no tile gets saved and all four stay prepared for the next try.
  const saveGeneratedImages = vi.fn(async ({ images }: { images: string[] }) => ({
    results: images.map((_, index) => ({ index, ok: false, path: '', error: '无法创建保存目录' })),
  }));
  fakeSaving({ sliceGeneratedImage, saveGeneratedImages });
  stored({ page: 'product' });
  for (let hour = 0; hour < 3; hour++) {
    expect(await settle(current(), done(1))).toBe('unsaved');
    vi.advanceTimersByTime(3_600_000);
  }
  // Three tries to save, but a single cut: the later tries took the tiles from the record.
  expect(saveGeneratedImages).toHaveBeenCalledTimes(3);
  expect(sliceGeneratedImage).toHaveBeenCalledOnce();
  expect(current().generationPreparedResultImages).toEqual(tiles);

  host = fakeSaving({ sliceGeneratedImage });
  // Only the first tile is refused, as if its local file had gone.
  host.refuse(...tiles.slice(0, 1));
  expect(await settle(current(), done(1))).toBe('saved');
  // Just the missing tile comes from the second cut; the other three are still those of the first.
  expect(host.requests[0]?.images).toEqual(['orvx-local://2-0', ...tiles.slice(1)]);
  // Once everything is saved, the record no longer holds on to the tiles.
  expect(current().generationPreparedResultImages).toBeUndefined();
});
