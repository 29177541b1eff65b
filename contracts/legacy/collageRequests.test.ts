/*
 * Checks how a page and its form become a grid, which pixel size each image model is asked for,
 * and what size the form then shows. The three steps build on each other: the label is the
 * requested size divided by the grid.
 */
import { expect, test } from 'vitest';
import {
  estimatedOutputSizeForPage,
  legacySliceSpec,
  nanoRequestSizeForSlice,
  requestSizeForImageModel,
} from './collageRequests';

// A white background ignores the ratio in the form, and a video reads 画面比例 instead of 输出比例.
test.each([
  // page, its form, grid, tile ratio, pictures, used as it comes
  ['product', { p_输出比例: '3:4' }, 2, '3:4', 4, false],
  ['buyer_show', {}, 2, '1:1', 4, false],
  ['detail', {}, 3, '3:4', 9, false],
  ['white', { p_输出比例: '3:4' }, 1, '1:1', 1, true],
  ['video', { p_输出比例: '3:4', p_画面比例: '16:9' }, 1, '16:9', 1, true],
  ['poster', { p_输出比例: '9:16' }, 1, '9:16', 1, true],
])('%s with %o', (page, params, side, tileRatio, displayOutputCount, singleOutput) => {
  expect(legacySliceSpec(page, params)).toEqual({
    ...{ serverOutputCount: 1, displayOutputCount, rows: side, cols: side, tileRatio, singleOutput },
    sourceBaseName: `${page}_source`,
  });
});

// Only the nano model follows the tier. 2048x1536 counts by its longer edge, so a 3:4 collage
// becomes 1536x2048.
test.each([
  ['image_nanoBanana2', '4K', '3072x4096'],
  ['image_nanoBanana2', '2048x1536', '1536x2048'],
  ['image_gpt', '4K', '768x1024'],
  ['image_gpt_fast', '4K', '1536x2048'],
])('%s at %s is asked for %s', (model, tier, size) => {
  const grid = { rows: 2, cols: 2, tileRatio: '3:4' };
  expect(requestSizeForImageModel(model, grid, '3:4', tier)).toBe(size);
});

test('a ratio too wide for a grid leaves the size to the service', () => {
  expect(nanoRequestSizeForSlice({ rows: 2, cols: 2, tileRatio: '' }, '100:1', '1K')).toBe('1K');
});

// The first two labels agree for different reasons: a 4096 collage is halved, while the fast
// model's 2048 picture is not cut.
test.each([
  ['product', '1:1', 'image_nanoBanana2', '2048*2048'],
  ['product', '1:1', 'image_gpt_fast', '2048*2048'],
  ['product', '3:4', 'image_gpt', '384*512'],
  ['detail', '3:4', 'image_nanoBanana2', '1008*1344'],
  ['white', '1:1', 'image_gpt', '标准清晰度'],
  ['poster', '1:1', 'image_gpt', '以服务端返回为准'],
])('%s at %s by %s says %s', (page, ratio, model, label) => {
  expect(estimatedOutputSizeForPage(page, ratio, model)).toBe(label);
});
