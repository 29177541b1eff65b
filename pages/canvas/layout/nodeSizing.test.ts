import { expect, it } from 'vitest';
import { aspectFitSize, resizeFreely, resizeKeepingAspect } from './nodeSizing';

it.each([
  [
    [320, 220],
    [1080, 1920],
    [320, 569],
  ],
  [
    [320, 220],
    [1000, 100],
    [320, 32],
  ],
  [
    [320, 220],
    [100, 1000],
    [64, 640],
  ],
  [
    [900, 506],
    [1920, 1080],
    [900, 506],
  ],
  [
    [900, 220],
    [1000, 1000],
    [640, 640],
  ],
  [[320, 220], [0, 1080], null],
] as const)('fits a card of %j to media of %j', ([width, height], [mediaWidth, mediaHeight], expected) => {
  const size = aspectFitSize({ width, height }, mediaWidth, mediaHeight);
  expect(size && [size.width, size.height]).toEqual(expected);
});

it.each([
  [resizeFreely, [320, 220], 'se', [30.4, 10], [0, 0, 350, 230]],
  [resizeFreely, [320, 220], 'nw', [500, 500], [80, 60, 240, 160]],
  [resizeFreely, [320, 220], 'n', [99, -20], [0, -20, 320, 240]],
  [resizeKeepingAspect, [320, 180], 'nw', [-32, -10], [-32, -18, 352, 198]],
  [resizeKeepingAspect, [320, 180], 's', [500, 18], [0, 0, 352, 198]],
  [resizeKeepingAspect, [320, 180], 'e', [-300, 0], [0, 0, 284, 160]],
  [resizeKeepingAspect, [320, 32], 'e', [-100, 0], [0, 0, 320, 32]],
  [resizeKeepingAspect, [320, 160], 'se', [99_999, 0], [0, 0, 8192, 4096]],
] as const)('resizes, case %#', (resize, [width, height], handle, [dx, dy], expected) => {
  expect(Object.values(resize({ x: 0, y: 0, width, height }, handle, dx, dy))).toEqual(expected);
});
