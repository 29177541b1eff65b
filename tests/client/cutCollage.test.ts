/*
 * Runs the page's collage cutter in a bare Chromium, with no client around it, on a collage drawn
 * on the spot. Each quarter has its own shade of red, so one pixel of a tile tells which quarter
 * it came from.
 */
import { chromium } from 'playwright-core';
import { expect, onTestFinished, test } from 'vitest';
import { findChromium } from '../../desktop/chromium/findChromium';
import { loadPageCode } from './loadPageCode';

/**
 * A type for the global that `loadPageCode` sets up in the page. It has no value in the test
 * process, so use it inside `evaluate` alone.
 */
declare const slicer: typeof import('../../pages/tasks/saving/cutCollage');

test('without the host the page cuts a collage itself, row by row and to the ratio', async () => {
  const browser = await chromium.launch({ executablePath: findChromium() });
  onTestFinished(() => browser.close());
  const page = await browser.newPage();
  await loadPageCode(page, 'pages/tasks/saving/cutCollage.ts', 'slicer');

  const tiles = await page.evaluate(async () => {
    const collage = Object.assign(document.createElement('canvas'), { width: 80, height: 80 });
    const surface = collage.getContext('2d') as CanvasRenderingContext2D;
    for (const place of [0, 1, 2, 3]) {
      surface.fillStyle = `rgb(${place * 50} 0 0)`;
      // Place 3, for example, starts at x = 3 % 2 * 40 = 40 and y = 1 * 40 = 40, the lower right
      // quarter.
      surface.fillRect((place % 2) * 40, Math.floor(place / 2) * 40, 40, 40);
    }
    const addresses = await slicer.cutCollage(collage.toDataURL(), {
      serverOutputCount: 1,
      displayOutputCount: 4,
      rows: 2,
      cols: 2,
      tileRatio: '3:4',
      sourceBaseName: 'product_source',
      singleOutput: false,
    });
    const read = async (address: string) => {
      const tile = await createImageBitmap(await (await fetch(address)).blob());
      // The collage is already cut, so its canvas can serve as scratch space. No `await` stands
      // between drawing and reading, which keeps the parallel reads from seeing each other's tile.
      surface.drawImage(tile, 0, 0);
      return [tile.width, tile.height, surface.getImageData(15, 20, 1, 1).data[0]];
    };
    return Promise.all(addresses.map(read));
  });
  // A quarter of 40 by 40 cut to 3:4 keeps its height and gets 40 * 3 / 4 = 30 wide. The pixel
  // read at 15, 20 is the middle of such a tile.
  expect(tiles).toEqual([0, 50, 100, 150].map((red) => [30, 40, red]));
});
