/*
 * Checks saving against a faked host and fake time, from folder and file names to retries and lost
 * sources. The fake notes each request it gets, and `refuse` sets which addresses fail from then
 * on, replacing its earlier list. Tests therefore change the list between saves and read from
 * `requests` which pictures were handed over again.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { openTestPage } from '../../api/testing/openTestPage';
import { aTask } from '../testing/aTask';
import { fakeSaving } from '../testing/fakeSaving';
import { batchLineFiles } from './batchLineFiles';
import { isResultSavePaused, saveResultOnce } from './saveResultOnce';
import {
  ecommerceSetSaveNaming,
  garmentFileNames,
  type PreparedImages,
  recordedSavedPaths,
  savedPathDetails,
  saveOutcomeMessage,
  saveResultImages,
  saveResultsForPreview,
} from './saveResults';

const images = ['https://r.test/a', 'https://r.test/b', 'https://r.test/c'];

// Two tests use the same key for saveResultOnce, whose saves live as long as the page. A new page
// keeps one test's outcome from answering the other's calls.
beforeEach(() => {
  vi.useFakeTimers();
  openTestPage();
});
afterEach(() => vi.unstubAllGlobals());

// A title without a slash gives its one part to both folders. The last row's workspace is neither
// a detail page nor a video, so the task's missing resultFiles come back as they are.
it.each([
  ['夏季模板 / 鞋子', '详情页图片', ['夏季模板', '鞋子']],
  ['视频任务 01', '视频生成', ['视频任务 01', '视频任务 01']],
  ['四张主图', '主图', undefined],
])('files of the stored batch line "%s" of %s go to %j', (title, workspace, subDirs) => {
  expect(batchLineFiles(aTask({ page: 'batch', title, workspace }))?.subDirs).toEqual(subDirs);
});

it('saves pictures and shows the files', async () => {
  const { saved } = fakeSaving();
  const prepared: PreparedImages = Object.assign([...images], { processingNotice: '已完整四切' });
  const outcome = await saveResultsForPreview({ images: prepared, outputDir: '/out', subDirs: ['x'] });
  expect(outcome).toMatchObject({
    complete: true,
    savedCount: 3,
    previewImages: saved.map((path) => `orvx-local:/${path}`),
  });
  expect(saveOutcomeMessage(outcome, '张图片')).toBe('已自动保存 3 张图片；已完整四切');
  // An empty list is complete, not a total failure: nothing was expected, so saveResultImages
  // doesn't throw.
  expect(await saveResultImages({ images: [] })).toMatchObject({ complete: true, savedCount: 0 });
});

it('reports the missing pictures, and saves only those the next time', async () => {
  const { requests, refuse } = fakeSaving();
  refuse('https://r.test/b', 'https://r.test/c');
  const request = { images, outputDir: '/out', imageNumbers: [4, 5, 6], imageBaseNames: ['a', 'b', 'c'] };
  const first = await saveResultsForPreview(request);
  expect(first).toMatchObject({ complete: false, savedCount: 1, expectedCount: 3 });
  expect(first.previewImages).toEqual([expect.stringContaining('orvx-local'), images[1], images[2]]);
  expect(saveOutcomeMessage(first)).toBe('本地保存部分失败：已保存 1/3');

  const noted = aTask({ details: savedPathDetails('/out', first) });
  // Paths are matched to pictures by place alone, so those of another folder or another count must
  // be dropped.
  expect(recordedSavedPaths(noted, '/other', 3)).toEqual([]);
  expect(recordedSavedPaths(noted, '/out', 4)).toEqual([]);
  refuse('https://r.test/c');
  const second = await saveResultsForPreview({
    ...request,
    savedPaths: recordedSavedPaths(noted, '/out', 3),
  });
  // Numbers and base names must be cut down together with the pictures, or b would be saved under
  // a's name.
  expect(requests[1]).toMatchObject({
    images: images.slice(1),
    imageNumbers: [5, 6],
    imageBaseNames: ['b', 'c'],
  });
  // The picture c was second of the two handed over; place 1 is mapped back to place 2, hence "第 3
  // 个".
  expect(second).toMatchObject({ savedCount: 2, failureMessage: '第 3 个结果：本地文件写入失败' });
  expect(second.savedPaths[0]).toBe(first.savedPaths[0]);
});

// The addresses are asked for after the save, so their failure brings back the original pictures
// as previews but leaves `complete` true.
it('counts a saved file as saved, even when it can not be shown', async () => {
  fakeSaving({ fileUrls: () => Promise.reject(new Error('gone')) });
  expect(await saveResultsForPreview({ images })).toMatchObject({ complete: true, previewImages: images });
});

it('reports a save that failed entirely', async () => {
  const { refuse } = fakeSaving();
  refuse(...images);
  await expect(saveResultImages({ images })).rejects.toThrow('第 1 个结果：本地文件写入失败');
  // Without the bridge handToHost throws, and saveResultsForPreview turns that into an outcome.
  vi.stubGlobal('orvanta', undefined);
  const outcome = await saveResultsForPreview({ images });
  expect(outcome).toMatchObject({ complete: false, savedCount: 0, previewImages: images });
  expect(saveOutcomeMessage(outcome)).toBe('本地保存模块不可用，请重启软件后重试');
});

it('saves a result once, and what is missing after ever longer pauses', async () => {
  const { requests, refuse } = fakeSaving();
  refuse('https://r.test/c');
  const save = (options = {}) =>
    saveResultOnce('key', (savedPaths) => saveResultsForPreview({ images, savedPaths }), options);
  // The second call finds the first still under way and gets its promise, hence the very same
  // object.
  const [first, second] = await Promise.all([save(), save()]);
  expect(first).toBe(second);
  expect(isResultSavePaused('key')).toBe(true);
  expect(await save()).toBe(first);

  // An hour of calls, one per second.
  for (let second = 0; second < 3600; second += 1) {
    await save();
    await vi.advanceTimersByTimeAsync(1000);
  }
  // The bounds leave the exact pauses open. Without any, 3600 calls would make about as many
  // requests; without retries there would be one.
  expect(requests.length).toBeGreaterThan(10);
  expect(requests.length).toBeLessThan(25);
  expect(new Set(requests.slice(1).map((request) => request.images.join()))).toEqual(
    new Set(['https://r.test/c']),
  );

  refuse();
  const before = requests.length;
  // A manual save skips the pause but still hands over just the missing picture; `anew` is what
  // sends all three.
  expect(await save({ byUser: true })).toMatchObject({ complete: true });
  expect(requests.at(-1)?.images).toEqual(['https://r.test/c']);
  await save({ byUser: true, anew: true });
  expect(requests.at(-1)?.images).toEqual(images);
  await vi.advanceTimersByTimeAsync(3_600_000);
  // After a complete save an automatic call gets the last outcome, however much time has passed,
  // so just the two manual saves are added.
  await save();
  expect(requests).toHaveLength(before + 2);
  // After a restart, only the record has the saved paths.
  openTestPage();
  // The empty third entry marks c as missing.
  await save({ savedPaths: ['/out/a', '/out/b', ''] });
  expect(requests.at(-1)?.images).toEqual(['https://r.test/c']);
});

it("a copy that fails doesn't make the next tries save again what is there", async () => {
  const { requests, refuse } = fakeSaving();
  const save = (anew = false, noted: string[] = []) =>
    saveResultOnce('key', (savedPaths) => saveResultsForPreview({ images, savedPaths }), {
      byUser: anew,
      anew,
      savedPaths: noted,
    });
  refuse('https://r.test/c');
  await save();
  refuse(...images);
  // All three are refused here, yet the paths of a and b from the first save must survive in the
  // stored save.
  await save(true);
  await vi.advanceTimersByTimeAsync(60_000);
  await save();
  await vi.advanceTimersByTimeAsync(60_000);
  // Saved from its card meanwhile.
  expect(await save(false, ['', '', '/out/c'])).toMatchObject({ complete: true });
  // Three at first, three for the copy, then c alone. The last call adds no request, because the
  // noted path fills the one empty place.
  expect(requests.map((request) => request.images.length)).toEqual([3, 3, 1]);
});

const aSet = { page: 'ecommerce_set_designer', id: 'set' } as const;
// Result indexes count from 0 and file numbers from 1, so [0, 2] gives [1, 3]. In the last row the
// batch id differs from the task's id and one picture is asked for, so the 3 of "3/6" is used.
it.each([
  [{}, 2, {}],
  [{ ...aSet, generationResultIndexes: [0, 2] }, 2, { subDirs: ['商品套图_set'], imageNumbers: [1, 3] }],
  [
    { ...aSet, id: 'set-3', generationBatchId: 'set:1', details: { 结果序号: '3/6', 商品: '杯/壶' } },
    1,
    { subDirs: ['杯_壶_商品套图_set_1'], imageNumbers: [3] },
  ],
])('files of a set: %j', (task, count, naming) => {
  expect(ecommerceSetSaveNaming(aTask(task), count)).toEqual(naming);
});

// The second name has 71 code units: cutting at 70 would split the emoji, so its remaining half
// goes too and 69 letters stay. The numbers "x" and "0" both start at 1, and a name that is empty
// without its extension becomes "服装".
it.each([
  ['D:\\衣服\\red.dress.png', '9', ['red.dress_09', 'red.dress_10']],
  [`${'a'.repeat(69)}😀.png`, 'x', [`${'a'.repeat(69)}_01`, `${'a'.repeat(69)}_02`]],
  ['衣服/.png', '0', ['服装_01', '服装_02']],
  [' ', '1', undefined],
])('files of the garment %j', (name, number, names) => {
  const pose = { poseGarmentName: name, poseGarmentOutputNumber: number };
  const outfit = { outfitGarmentName: name, outfitGarmentOutputNumber: number };
  expect(garmentFileNames(aTask({ page: 'pose_generation', details: pose }), 2)).toEqual(names);
  expect(garmentFileNames(aTask({ page: 'outfit_batch', details: outfit }), 2)).toEqual(names);
});

// Undefined means the service was not reached, so nothing is known. A code in capitals rules out a
// loss at the download stage, as with ENOSPC, but not at the read stage, as with ENOENT.
it.each([
  ['the service refuses it', 'download', 'download_failed', true],
  ['its tile is gone', 'read', 'ENOENT', true],
  ['the disk is full', 'download', 'ENOSPC', false],
  ['the network is down', 'download', 'unreachable', undefined],
  ['the network is slow', 'download', 'download_timeout', undefined],
])('whether a picture is lost at the service when %s', async (_, stage, errorCode, isSourceLost) => {
  const results = [{ index: 0, ok: false, path: '', error: '第 1 个结果：资源下载失败', errorCode, stage }];
  fakeSaving({ saveGeneratedImages: async () => ({ results }) });
  expect(await saveResultsForPreview({ images: ['https://r.test/a'] })).toMatchObject({ isSourceLost });
});
