/*
 * Drives saving from a task card through the task store and the save claims, with the folder
 * chooser and the writing of files replaced by fakes. A test stores a task, saves it to a target,
 * and then looks at the returned text, the requests that reached the host and the record left in
 * the store. The last two tests add the image workflow and its journal, which must agree with the
 * card on what has been saved. Most state lives in the test page's storage and in `host`, so both
 * are set up anew before each test.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { generationV2QueryPath } from '../../../contracts/generation-v2/taskReceipts';
import capabilities from '../../../service/capabilities/generation-v2.json';
import { openTestPage } from '../../api/testing/openTestPage';
import { beginAccountScope, currentAccountScope } from '../../base/accountScope';
import { surroundings } from '../../base/surroundings';
import { GenerationV2Workflow } from '../generation-v2/GenerationV2Workflow';
import { mergePendingImageRequests, readPendingImageRequests } from '../generation-v2/imageJournal';
import type { GenerationTask } from '../records/GenerationTask';
import {
  loadGenerationTasks,
  mirrorPendingRecord,
  patchGenerationTask,
  upsertGenerationTask,
} from '../records/generationTaskStore';
import { claimResultSave, releaseResultSave } from '../records/taskClaims';
import { aPendingRequest, POSTER } from '../testing/aPendingRequest';
import { aTask } from '../testing/aTask';
import { fakeSaving } from '../testing/fakeSaving';
import { aResult, imageCalls } from '../testing/imageCalls';
import type { SaveTarget } from './cardActions';
import { type CardSave, saveCard, saveCardResults } from './saveCardResults';

const images = ['https://service.test/1.png', 'https://service.test/2.png'];
/**
 * Answers with a folder other than the current one by default; tests that need a certain answer
 * queue it for one call.
 */
const chooser = vi.fn(async (current: string) => `${current}/other`);
let host: ReturnType<typeof fakeSaving>;

beforeEach(() => {
  openTestPage();
  beginAccountScope({ actor_user_id: 1 });
  chooser.mockClear();
  host = fakeSaving({ selectDirectory: chooser, platform: 'win32' });
});
afterEach(() => vi.unstubAllGlobals());

function stored(fields: Partial<GenerationTask>): GenerationTask {
  const task = aTask({ taskId: 'image_1', outputDir: 'D:\\Bilder', ...fields });
  upsertGenerationTask(task);
  return task;
}

/**
 * The task is put in the store first, because saving reads the record again by its id and updates
 * it there.
 */
const save = (fields: Partial<GenerationTask>, target: SaveTarget, more: Partial<CardSave> = {}) =>
  saveCardResults({ task: stored(fields), images, target, isPartial: false, ...more }).then(
    ({ text }) => text,
  );

const record = () => loadGenerationTasks()[0];

test('a copy goes into another folder, however the first one is written', async () => {
  // Both spellings come down to d:/bilder once spaces and trailing separators are cut, backslashes
  // turned and, as the platform is win32, case ignored.
  for (const same of ['d:/bilder/', ' D:\\BILDER\\ ']) {
    chooser.mockResolvedValueOnce(same);
    expect(await save({ status: '已完成' }, 'other folder')).toBe('结果已保存在该目录，请选择其他目录另存');
  }
  // The refusal comes before anything is sent to be written.
  expect(host.requests).toEqual([]);
  chooser.mockResolvedValueOnce('E:\\Kopie');
  expect(await save({ status: '已完成' }, 'other folder')).toBe('已再存一份');
  expect(record()).toMatchObject({ status: '已完成', outputDir: 'E:\\Kopie' });
});

test('a save that failed may go into the same folder, and ends the failure', async () => {
  chooser.mockResolvedValueOnce('D:\\Bilder');
  await save({ status: '保存失败' }, 'any folder');
  expect(record()).toMatchObject({ status: '已完成', message: '已自动保存 2 张图片' });
  // All files are written here, yet the status stays partial, because saving can't supply pictures
  // that were never generated.
  await save({ status: '保存失败' }, 'own folder', { isPartial: true });
  expect(record()?.status).toBe('部分完成');
});

test('pictures that came with one task are saved at the same time', async () => {
  const press = (resultIndex: number) =>
    save({ id: `part-${resultIndex}`, resultIndex, status: '已完成' }, 'own folder');
  // Both records carry the task id image_1 and differ in id and resultIndex. A claim on the task
  // id alone would turn the second press away with an empty text.
  expect(await Promise.all([press(0), press(1)])).toEqual(['已再存一份', '已再存一份']);
});

test('when the folder is gone, the user can name another', async () => {
  host.refuse('D:\\Bilder');
  const press = () =>
    saveCard({ task: stored({ status: '已完成' }), images, target: 'own folder', isPartial: false });
  // An empty answer means that the user closed the chooser. The second attempt then has no text,
  // so the message of the first failure is shown instead.
  chooser.mockResolvedValueOnce('');
  expect((await press()).text).toBe('无法创建保存目录，请确认磁盘已连接，或重新选择目录');
  chooser.mockResolvedValueOnce('E:\\Kopie');
  expect((await press()).text).toBe('已再存一份');
  expect(record()).toMatchObject({ status: '已完成', outputDir: 'E:\\Kopie' });
});

test('saving says nothing of how the request ended', async () => {
  await save({ status: '生成失败' }, 'own folder');
  expect(record()?.status).toBe('生成失败');
});

test('a copy that fails leaves the first files and the record as they are', async () => {
  const saved: Partial<GenerationTask> = {
    status: '已完成',
    details: { 保存目录: 'D:\\Bilder', 已保存路径: 'D:\\Bilder\\1.png' },
  };
  // Refuses the pictures themselves rather than a folder, so the save fails after the new folder
  // has been accepted.
  host.refuse(...images);
  expect(await save(saved, 'other folder')).toContain('写入失败');
  expect(record()).toMatchObject({ ...saved, outputDir: 'D:\\Bilder' });
});

test.each<[string, Partial<GenerationTask>, number]>([
  ['fetched from the service', { page: 'white' }, 1],
  ['cut from its collage again', { page: 'product' }, 4],
])('a picture that the user has moved is %s', async (_, fields, count) => {
  const moved = Array.from({ length: count }, (_, place) => `orvx-local://moved-${place}`);
  const tiles = moved.map((_, place) => `orvx-local://tile-${place}`);
  host = fakeSaving({ sliceGeneratedImage: async () => ({ ok: true, previewUrls: tiles }) });
  // The local copies can't be read any more, which forces the save back to the original: one
  // picture for a white page, one collage cut into four tiles for a product page.
  host.refuse(...moved);
  const [original = ''] = images;
  const task: Partial<GenerationTask> = {
    ...fields,
    status: '已完成',
    resultImages: moved,
    generationOriginalResultImages: [original],
  };
  expect(await save(task, 'own folder', { images: moved })).toBe('已再存一份');
  expect(host.requests.map((request) => request.images)).toEqual([count === 1 ? [original] : tiles]);
});

test('updates that arrive while a folder is chosen are kept, and an open charge is polled', async () => {
  // The charge is written while the chooser is open. Saving the task object passed in at the start
  // would lose it; the record is read again after the choice, so the 3 points stay.
  chooser.mockImplementationOnce(async (current) => {
    patchGenerationTask('request-1', { chargedPoints: '3' });
    return current;
  });
  await save({ status: '待保存结果' }, 'any folder');
  expect(record()).toMatchObject({ chargedPoints: '3', details: { legacyImageSettlement: 'pending' } });
});

test('nothing is saved twice at once, for another account, or after it has changed', async () => {
  // Stands for a save already in progress: the card can't get the claim and returns without a
  // message.
  claimResultSave('actor-1', 'image_1');
  expect(await save({ status: '已完成' }, 'own folder')).toBe('');
  releaseResultSave('actor-1', 'image_1');

  // The account changes between the claim and the write, so the scope is checked again after the
  // folder is chosen.
  chooser.mockImplementationOnce(async (current) => {
    beginAccountScope({ actor_user_id: 2 });
    return current;
  });
  expect(await save({ status: '保存失败' }, 'any folder')).toBe('');
  expect(await save({ status: '已完成', storageAccountScope: 'actor-1' }, 'own folder')).toBe('');
  expect(host.requests).toEqual([]);
  // The claim can be taken again only because the abandoned save gave it back on its way out.
  expect(claimResultSave('actor-1', 'image_1')).toBe(true);
});

test('a page that saves in its own way is given the folder', async () => {
  const onResave = vi.fn();
  await save({ status: '保存失败' }, 'any folder', { onResave });
  // The page gets the chosen folder and does the writing itself, so the host sees no request from
  // the card.
  expect(onResave).toHaveBeenCalledWith(expect.objectContaining({ id: 'request-1' }), 'D:\\Bilder/other');
  expect(host.requests).toEqual([]);
});

test('a request that its page still tries to save is over once the user has saved it elsewhere', async () => {
  host = fakeSaving({ selectDirectory: chooser, platform: 'linux' });
  vi.useFakeTimers({ now: 0 });
  const api = imageCalls(capabilities);
  api.queryTask.mockImplementation(async (taskId) => aResult(taskId.slice(3), images[0]));
  const workflow = new GenerationV2Workflow({
    apiClient: api,
    businessMode: 'domestic',
    pendingWorkflow: POSTER,
    page: () => ({ draftRevisionRef: { current: 0 } }),
  });
  // Makes the workflow's own attempts to save fail, so that the request stays with it while the
  // card is used.
  host.refuse(...images);
  workflow.start();
  const details = { pictureKey: 'cup' };
  await workflow.beginQuote(async () => [aPendingRequest({ details })], { asked: ['cup'] });
  await vi.advanceTimersByTimeAsync(10_000);
  const [task] = loadGenerationTasks();
  expect(task?.status).toBe('保存失败');

  host.refuse();
  chooser.mockResolvedValueOnce('/elsewhere');
  const [image = ''] = images;
  await saveCardResults({ task: task ?? aTask(), images: [image], target: 'any folder', isPartial: false });
  // An hour gives the workflow ample time to try again. An emptied pending list and a single saved
  // file show that it had stopped.
  await vi.advanceTimersByTimeAsync(3_600_000);
  expect(workflow.getState().pending).toEqual([]);
  expect(record()).toMatchObject({ status: '已完成', outputDir: '/elsewhere' });
  expect(host.saved).toHaveLength(1);

  // The page still holds the earlier record.
  await workflow.saveSelected();
  expect(record()).toMatchObject({ status: '已完成', outputDir: '/elsewhere' });
  // A later save from the page must follow the folder chosen on the card, not the one in its
  // earlier record.
  expect(host.requests.at(-1)).toMatchObject({ outputDir: '/elsewhere' });
  workflow.stop();
  vi.useRealTimers();
});

test('a card that full storage kept from the news takes nothing out of its page’s journal', async () => {
  const known = { 保存目录: '/out', 已保存路径: '/out/1.png\n/out/2.png' };
  const entry = aPendingRequest({ taskId: 'v2_1', generationQueryPath: generationV2QueryPath('v2_1') });
  // The card's record knows only the first file; the second line of its paths is empty. The
  // journal, written below, knows both, and must not be cut back to the card's version.
  const details = { ...known, 已保存路径: '/out/1.png\n' };
  const failed = { ...entry, status: '保存失败', details } as const;
  mirrorPendingRecord(failed);
  const journal = () => readPendingImageRequests('domestic', currentAccountScope(), POSTER);
  mergePendingImageRequests('domestic', [{ ...failed, details: known }], currentAccountScope(), POSTER);

  const { setItem } = surroundings.storage;
  // Only writes to the task list fail, as if storage were full; the journal's keys still go
  // through, so a wrong overwrite would show.
  vi.spyOn(surroundings.storage, 'setItem').mockImplementation((key, value) => {
    if (key.startsWith('orvx.generation.tasks')) throw new Error('QuotaExceededError');
    setItem(key, value);
  });
  await saveCardResults({ task: failed, images, target: 'own folder', isPartial: false });
  expect(journal()).toMatchObject([{ details: known }]);
});
