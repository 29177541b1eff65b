import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { openTestPage } from '../../api/testing/openTestPage';
import { beginAccountScope } from '../../base/accountScope';
import { surroundings } from '../../base/surroundings';
import { normalizeStoredTaskForRecovery } from '../legacy/normalizeStoredTaskForRecovery';
import type { GenerationTask, RegenerateRequest } from '../records/GenerationTask';
import { loadGenerationTasks, upsertGenerationTask } from '../records/generationTaskStore';
import { loadCachedResultImages } from '../records/resultImageCache';
import { aTask } from '../testing/aTask';
import { fakeSaving } from '../testing/fakeSaving';
import { restoreCompletedStoredTask, sliceMotherImage, sliceSpecForStoredTask } from './sliceResults';

const tiles = (count: number) => Array.from({ length: count }, (_, place) => `orvx-local://tile-${place}`);
const links = (count: number) => Array.from({ length: count }, (_, place) => `https://r.test/${place}`);
const done = (count: number, fields = {}) => ({ data: { status: 2, result_urls: links(count), ...fields } });

/** A host that cuts every collage into the tiles that are asked for. */
function fakeHost(size = { width: 2048, height: 2048 }) {
  const sliceGeneratedImage = vi.fn(async ({ displayOutputCount }: { displayOutputCount: number }) => ({
    ok: true,
    previewUrls: tiles(displayOutputCount),
    sourceSize: size,
  }));
  return { ...fakeSaving({ sliceGeneratedImage }), sliceGeneratedImage };
}

const request = (workspace: string, params: object, fields = {}): RegenerateRequest => ({
  submitMethod: 'generation',
  payload: { workspace, params, ...fields },
});
const grid = (rows: number, cols: number, ratio?: string) => ({
  slice_rows: rows,
  slice_cols: cols,
  display_output_count: rows * cols,
  tile_ratio: ratio,
});

beforeEach(() => {
  vi.useFakeTimers();
  openTestPage();
  beginAccountScope({ actor_user_id: 1 });
});
afterEach(() => vi.unstubAllGlobals());

it.each<[Partial<GenerationTask>, string]>([
  [{ page: 'product' }, '2x2 1:1 product_source'],
  [{ page: 'product', regenerateRequest: request('product', grid(2, 2, '3:4')) }, '2x2 3:4 product_source'],
  [
    { page: 'detail', regenerateRequest: request('detail', { slice_rows: '2', slice_cols: '3' }) },
    '2x3 3:4 detail_source',
  ],
  [
    { page: 'buyer_show', regenerateRequest: request('buyer_show', grid(2, 2, '9:16')) },
    '2x2 9:16 buyer_show_source',
  ],
  [{ page: 'batch', workspace: '详情页批量' }, '3x3 3:4 detail_source'],
  [{ page: 'batch', workspace: '四图批量' }, '2x2 1:1 product_source'],
  [{ page: 'batch', workspace: 'SKU 批量', outputCount: '3' }, '3 direct 1:1 batch_result'],
  [{ page: 'white' }, '1 direct 1:1 white_result'],
  [{ page: 'outfit_batch' }, '1 direct 1:1 outfit_batch_result'],
  [
    {
      page: 'product',
      outputCount: '4',
      selectedClientModel: 'image_gpt_fast',
      targetOutputSize: '2048*1536',
    },
    '4 direct 4:3 product_fast_result',
  ],
])('%j is cut as %s', (task, expected) => {
  const spec = sliceSpecForStoredTask(aTask(task));
  const shape = spec.singleOutput ? `${spec.displayOutputCount} direct` : `${spec.rows}x${spec.cols}`;
  expect(`${shape} ${spec.tileRatio} ${spec.sourceBaseName}`).toBe(expected);
});

describe('a collage', () => {
  const words = { grids: [{ rows: 2, cols: 2 }], otherGrid: '网格不符', missingTiles: '未切完整' };
  const task = (rows: number) => aTask({ regenerateRequest: request('buyer_show', grid(rows, 2, '1:1')) });

  it('is cut whole by the grid that was sent, with a notice about odd sizes', async () => {
    const { sliceGeneratedImage } = fakeHost({ width: 2049, height: 2048 });
    const images = await sliceMotherImage(task(2), done(1), words);
    expect(images).toHaveLength(4);
    expect(images.processingNotice).toBe('母图实际 2049×2048，与所选 1:1 不同；已完整四切，未裁边或缩放');
    expect(sliceGeneratedImage).toHaveBeenCalledWith(
      expect.objectContaining({ url: links(1)[0], outputFormat: 'jpeg', jpegQuality: 92, rows: 2 }),
    );
  });

  it('of another grid, or with a tile missing, is refused', async () => {
    const { sliceGeneratedImage } = fakeHost();
    await expect(sliceMotherImage(task(3), done(1), words)).rejects.toThrow('网格不符');
    sliceGeneratedImage.mockResolvedValueOnce({
      ok: true,
      previewUrls: tiles(3),
      sourceSize: { width: 2, height: 2 },
    });
    await expect(sliceMotherImage(task(2), done(1), words)).rejects.toThrow('未切完整');
  });
});

describe('a task that ended while nobody waited', () => {
  const stored = (fields: Partial<GenerationTask>) => {
    upsertGenerationTask(aTask({ taskId: 'image_1', status: '生成中', outputDir: '/out', ...fields }));
    return current();
  };
  const current = () => {
    const [task] = loadGenerationTasks();
    if (!task) throw new Error('No record');
    return task;
  };

  it.each<[string, Partial<GenerationTask>, unknown, Partial<GenerationTask>]>([
    [
      'is saved',
      { outputCount: 2 },
      done(2, { charged_points: 3 }),
      { status: '已完成', message: '已自动保存 2 张图片', chargedPoints: '3' },
    ],
    [
      'is saved in part',
      { outputCount: '4' },
      done(2),
      { status: '部分完成', message: '已生成并保存 2/4 张' },
    ],
    [
      'shares its price',
      { resultIndex: 1 },
      done(4, { charged_points: 8 }),
      { status: '已完成', chargedPoints: '2' },
    ],
    [
      'keeps what a failure left',
      {},
      { data: { status: 3, message: '生成失败', result_urls: links(1) } },
      { status: '生成失败', message: '生成失败；已自动保存 1 张图片' },
    ],
    ['is cut', { page: 'product' }, done(1), { status: '已完成', message: '已自动保存 4 张图片' }],
    ['waits for late results', {}, done(0), { status: '等待恢复', message: '结果同步中' }],
    ['has failed', {}, { data: { status: 3 } }, { status: '生成失败', progress: 100 }],
  ])('%s', async (_, task, reply, expected) => {
    fakeHost();
    await restoreCompletedStoredTask(stored(task), reply);
    expect(current()).toMatchObject(expected);
  });

  it('is saved bit by bit until nothing is missing, also across a restart', async () => {
    const { requests, refuse, saved } = fakeHost();
    refuse('https://r.test/1');
    const task = stored({ outputCount: 2 });
    expect(await restoreCompletedStoredTask(task, done(2))).toBe(false);
    expect(current()).toMatchObject({ status: '保存部分失败', message: '本地保存部分失败：已保存 1/2' });

    vi.advanceTimersByTime(10_000);
    const before = current();
    expect(await restoreCompletedStoredTask(before, done(2))).toBe(false);
    expect(await restoreCompletedStoredTask(before, done(2))).toBe(false);
    expect(requests).toHaveLength(2);
    expect(current()).toEqual(before);

    openTestPage(surroundings.storage);
    refuse();
    expect(await restoreCompletedStoredTask(current(), done(2))).toBe(true);
    expect(saved).toHaveLength(2);
    expect(current()).toMatchObject({ status: '已完成', details: { 已保存路径: saved.join('\n') } });
    expect(loadCachedResultImages('image_1')).toHaveLength(2);

    await restoreCompletedStoredTask(current(), done(2), { byUser: true });
    expect(saved).toHaveLength(4);
  });

  it('is left alone while it runs, when it is not wanted, and when it is of another account', async () => {
    const { requests } = fakeHost();
    const task = stored({});
    await expect(restoreCompletedStoredTask(task, { data: { status: 'running' } })).rejects.toThrow(
      '服务端任务尚未结束',
    );
    expect(await restoreCompletedStoredTask(task, done(1), { isStillWanted: () => false })).toBe(false);
    beginAccountScope({ actor_user_id: 2 });
    expect(await restoreCompletedStoredTask(task, done(1))).toBe(false);
    expect(requests).toEqual([]);
  });
});

it('finds the task of older records that share one', () => {
  const older = { taskId: 'image_1#2', details: { 结果序号: '2/4' } };
  const shared = aTask({ ...older, selectedClientModel: 'image_nanoBanana2' });
  expect(normalizeStoredTaskForRecovery(shared)).toMatchObject({ taskId: 'image_1', resultIndex: 1 });
  expect(() => normalizeStoredTaskForRecovery(aTask(older))).toThrow('缺少原始任务号');
  const first = aTask({ ...older, taskId: 'image_1#1' });
  expect(normalizeStoredTaskForRecovery(first)).toMatchObject({ taskId: 'image_1', resultIndex: 0 });
});
