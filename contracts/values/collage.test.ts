/*
 * Checks the collage arithmetic in both directions: choosing a picture size for a grid of tiles,
 * then cutting the picture that arrives. Tables hold worked sizes, a property test covers
 * arbitrary pictures and grids, and one test ties the tile size that a form announces to the
 * rectangles that are really cut.
 */
import fc from 'fast-check';
import { describe, expect, test } from 'vitest';
import {
  adjustedSliceGridForImage,
  BUYER_SHOW_SOURCE,
  buyerShowSliceNotice,
  exactCanvasSizeForRatio,
  maxGridSizeForEdge,
  motherPixelSizeForGrid,
  ratioParts,
  tileFileSize,
  tileRects,
  tileSizeFromMotherSize,
  wholePixelRect,
} from './collage';
import { gpt25ResolutionAspectRatioSizes } from './imageModels';

// For 3 x 3 tiles of 3:4, the smallest tile is 48 x 64 and the grid 144 x 192. 4096 / 192 rounds
// down to 21 steps, which gives 3024x4032. At 100:1 two tiles already need 3200 pixels, so nothing
// fits in 1024.
test.each([
  // columns, rows, ratio, edge, collage, tile
  [2, 2, '1:1', 4096, '4096x4096', '2048*2048'],
  [2, 2, '3:4', 4096, '3072x4096', '1536*2048'],
  [3, 3, '3:4', 4096, '3024x4032', '1008*1344'],
  [3, 3, '1:1', 4096, '4080x4080', '1360*1360'],
  [2, 2, '21:9', 1024, '672x288', '336*144'],
  [2, 2, '1.5:1', 1024, '1008x672', '504*336'],
  [2, 2, '100:1', 1024, '', ''],
  [0, 2, '1:1', 1024, '', ''],
  [2, 2, '3', 1024, '', ''],
])('a collage of %i x %i tiles of %s within %i', (cols, rows, ratio, edge, size, tile) => {
  expect(maxGridSizeForEdge(cols, rows, ratio, edge)).toBe(size);
  // An empty collage size passes through unchanged, so impossible grids give an empty tile size as
  // well.
  expect(tileSizeFromMotherSize(size, cols, rows)).toBe(tile);
});

// For 2 x 2 squares the side limit of 3840 would allow 120 steps of 32, but the limit of 3840 x
// 2160 pixels allows only 90, hence 2880. At 16:9 in 3 x 3 both limits give 5.
test.each([
  [2, 2, '1:1', '2880x2880'],
  [2, 2, '9:16', '2016x3584'],
  [3, 2, '3:4', '3024x2688'],
  [3, 3, '3 : 4', '2448x3264'],
  [3, 3, '16:9', '3840x2160'],
  [2, 2, '0:1', ''],
])('a collage of %i x %i tiles of %s within the pixel limit', (cols, rows, ratio, size) => {
  expect(motherPixelSizeForGrid(cols, rows, ratio)).toBe(size);
});

// Terms after the second are ignored. 0.4 is a valid term but rounds to 0, so the whole ratio
// falls back to 1:1.
test.each([
  ['3:4', 3, 4],
  [' 16 : 9 :1', 16, 9],
  ['0.4:1', 1, 1],
  ['-3:4', 1, 1],
  ['3:', 1, 1],
  ['', 1, 1],
])('the parts of "%s"', (ratio, width, height) => {
  expect(ratioParts(ratio)).toEqual({ width, height });
});

// In the first row the picture's ratio is 0.44. Two rows of three 3:4 tiles would give 1.125 and
// the swapped grid 0.5, so the swap wins by far more than the margin of 0.08. Nine tiles, another
// base name or a width of 0 keep the grid as asked.
test.each([
  // The grid asked for, the picture that came, the grid to cut.
  ['detail_source', 2, 3, 1200, 2700, 3, 2],
  ['detail_source', 2, 3, 2400, 2000, 2, 3],
  ['detail_source', 3, 3, 1200, 2700, 3, 3],
  ['product_source', 2, 3, 1200, 2700, 2, 3],
  ['detail_source', 2, 3, 0, 2700, 2, 3],
])('%s of %i rows and %i columns that is %i x %i', (name, rows, cols, width, height, cutRows, cutCols) => {
  expect(adjustedSliceGridForImage(name, rows, cols, '3:4', width, height)).toEqual({
    rows: cutRows,
    cols: cutCols,
  });
});

describe('tileRects', () => {
  // Each cell is 1000 x 1000, so 3:4 leaves 750 in width and shifts x by 125.
  test('crops each cell to the ratio around its centre and stops at the count', () => {
    const tile = { count: 4, ratio: '3:4', baseName: 'product_source' };
    expect(tileRects({ width: 3000, height: 2000 }, { rows: 2, cols: 3 }, tile)).toEqual([
      { x: 125, y: 0, width: 750, height: 1000 },
      { x: 1125, y: 0, width: 750, height: 1000 },
      { x: 2125, y: 0, width: 750, height: 1000 },
      { x: 125, y: 1000, width: 750, height: 1000 },
    ]);
  });

  // The inner edge is 500.5 rounded down to 500; the second tile starts there and takes the
  // remaining 501, so no pixel is lost or used twice.
  test('partitions a buyer-show collage exactly', () => {
    const tile = { count: 4, ratio: '1:1', baseName: BUYER_SHOW_SOURCE };
    expect(tileRects({ width: 1001, height: 1001 }, { rows: 2, cols: 2 }, tile)).toEqual([
      { x: 0, y: 0, width: 500, height: 500 },
      { x: 500, y: 0, width: 501, height: 500 },
      { x: 0, y: 500, width: 500, height: 501 },
      { x: 500, y: 500, width: 501, height: 501 },
    ]);
  });

  test('whole tiles lie in the image and hold at least one pixel', () => {
    const side = fc.integer({ min: 1, max: 5000 });
    const parts = fc.integer({ min: 1, max: 6 });
    const ratio = fc.constantFrom('1:1', '3:4', '16:9', '1:8');
    const baseName = fc.constantFrom('detail_source', BUYER_SHOW_SOURCE);
    fc.assert(
      fc.property(side, side, parts, parts, ratio, baseName, (width, height, rows, cols, ratio, baseName) => {
        // 36 is the largest product of `rows` and `cols` here, so the count never shortens the
        // list.
        const tiles = tileRects({ width, height }, { rows, cols }, { count: 36, ratio, baseName });
        expect(tiles).toHaveLength(rows * cols);
        for (const tile of tiles.map((tile) => wholePixelRect(tile, width, height))) {
          expect(Object.values(tile).every(Number.isInteger)).toBe(true);
          // Taking 1 from the sizes lets a single minimum check both the origin and the least
          // size. A 1:8 crop of a cell one pixel high is 0.125 wide and rounds to 0, which
          // `wholePixelRect` has to raise to 1.
          expect(Math.min(tile.x, tile.y, tile.width - 1, tile.height - 1)).toBeGreaterThanOrEqual(0);
          expect(tile.x + tile.width).toBeLessThanOrEqual(width);
          expect(tile.y + tile.height).toBeLessThanOrEqual(height);
        }
      }),
    );
  });
});

test('a form names the size that every tile of the collage is cut to', () => {
  const collages = Object.values(gpt25ResolutionAspectRatioSizes).flatMap(Object.entries<string>);
  // The added entry is a square collage whose tiles have another ratio: in 3 x 3 a cell of 341.33
  // is cropped to 227.56, so the files are 228 × 341.
  for (const [ratio, size] of [...collages, ['2:3', '1024x1024']] as const) {
    const [width = 0, height = 0] = size.split('x').map(Number);
    for (const side of [2, 3]) {
      const tile = { count: 9, ratio, baseName: 'detail_source' };
      const files = tileRects({ width, height }, { rows: side, cols: side }, tile)
        .map((rect) => wholePixelRect(rect, width, height))
        .map((rect) => `${rect.width} × ${rect.height}`);
      // Collapsing the sizes into a set also proves that all tiles of a collage are equal.
      expect([...new Set(files)]).toEqual([tileFileSize(size, side, ratio)]);
    }
  }
  expect(tileFileSize('4K', 3, '3:4')).toBe('');
});

test('a cell of 500 x 700 holds 498 x 664 of 3:4', () => {
  // 500 / 3 allows 166 whole steps and 700 / 4 allows 175; the smaller one counts.
  expect(exactCanvasSizeForRatio(500, 700, '3:4')).toEqual({ width: 498, height: 664 });
});

// The ratio is compared before evenness, so 2049 x 2048 reports a different shape and not the odd
// pixel.
test.each([
  [2049, 2048, '母图实际 2049×2048，与所选 1:1 不同；已完整四切，未裁边或缩放'],
  [2051, 2051, '母图实际 2051×2051，已完整四切，部分边长相差 1 像素'],
  [2050, 2050, ''],
])('the notice of a square buyer-show collage of %i x %i', (width, height, notice) => {
  expect(buyerShowSliceNotice(width, height, '1:1')).toBe(notice);
});
