/*
 * Checks how stored records turn into pictures: which grid, ratio and base name a record leads to,
 * when a collage is cut or refused, and how older records that share a task get its number and
 * their own place back. The helpers build replies and stored requests, and a fake host answers the
 * cuts, so no real image is involved. The account scope is opened before each test.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { openTestPage } from '../../api/testing/openTestPage';
import { beginAccountScope } from '../../base/accountScope';
import { normalizeStoredTaskForRecovery } from '../legacy/normalizeStoredTaskForRecovery';
import type { RegenerateRequest } from '../records/GenerationTask';
import { aTask, type TaskFields } from '../testing/aTask';
import { fakeSaving } from '../testing/fakeSaving';
import { sliceMotherImage, sliceSpecForStoredTask } from './sliceResults';

const tiles = (count: number) => Array.from({ length: count }, (_, place) => `orvx-local://tile-${place}`);
const links = (count: number) => Array.from({ length: count }, (_, place) => `https://r.test/${place}`);
/**
 * `fields` is spread last, so it can replace the status or the links.
 */
const done = (count: number, fields = {}) => ({ data: { status: 2, result_urls: links(count), ...fields } });

/** A host that cuts every collage into the tiles that are asked for. */
function fakeHost(size = { width: 2048, height: 2048 }) {
  // Answers with as many tiles as asked for, so the count check passes unless a test overrides one
  // answer. `size` is that of the whole collage, which the notice compares with the ratio.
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
/**
 * Without a ratio, the spec falls back to the payload's `aspect_ratio`, then to the usual one of
 * its workspace.
 */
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

// A stored grid wins over the page's usual one, and its numbers may be text: '2' and '3' give 2x3,
// with 3:4 taken from the detail page. Batch lines go by their workspace, so the SKU line stays
// direct with its 3 outputs. Two spaces in an expected text mean an empty ratio.
it.each<[TaskFields, string]>([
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
  [{ page: 'buyer_show' }, '2x2  buyer_show_source'],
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
    // One pixel wider than square is enough for the notice, yet all four tiles are kept.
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
    // A 3x2 grid isn't among the expected ones, so this is refused before the host is asked to
    // cut.
    await expect(sliceMotherImage(task(3), done(1), words)).rejects.toThrow('网格不符');
    // Three tiles for a 2x2 grid: the cut itself succeeds, and the count check refuses the result.
    sliceGeneratedImage.mockResolvedValueOnce({
      ok: true,
      previewUrls: tiles(3),
      sourceSize: { width: 2, height: 2 },
    });
    await expect(sliceMotherImage(task(2), done(1), words)).rejects.toThrow('未切完整');
  });
});

it('finds the task of older records that share one', () => {
  const older = { taskId: 'image_1#2', details: { 结果序号: '2/4' } };
  const shared = aTask({ ...older, selectedClientModel: 'image_nanoBanana2' });
  expect(normalizeStoredTaskForRecovery(shared)).toMatchObject({ taskId: 'image_1', resultIndex: 1 });
  // Without the model, a record numbered #2 can't be traced to its task, so it throws instead of
  // guessing.
  expect(() => normalizeStoredTaskForRecovery(aTask(older))).toThrow('缺少原始任务号');
  // The details still say 2/4, but the place comes out as 0: here the number after # decides. #1
  // needs no model.
  const first = aTask({ ...older, taskId: 'image_1#1' });
  expect(normalizeStoredTaskForRecovery(first)).toMatchObject({ taskId: 'image_1', resultIndex: 0 });
});
