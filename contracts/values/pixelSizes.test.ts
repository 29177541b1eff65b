import { expect, test } from 'vitest';
import {
  aspectRatioFromOutputSize,
  imageResolutionMaxEdge,
  imageSizeForRatio,
  normalizePixelSize,
  parsePixelSize,
  sizeTierOf,
  tierPixelSize,
} from './pixelSizes';

test.each([
  [tierPixelSize(' 3 : 4 ', '2k'), '1536x2048'],
  [tierPixelSize('4:5'), '2880x2880'],
  [imageSizeForRatio('1K', '2:3'), '682x1023'],
  [imageSizeForRatio('1K', '21:9'), '1008x432'],
  [imageSizeForRatio('1K', '1:4'), ''],
  [imageSizeForRatio('1K', '03:4'), ''],
  // At 4K the area counts too: 3840 on the long side would be too many pixels.
  [imageSizeForRatio('4K', '3:2'), '3525x2350'],
  [sizeTierOf('1024X1536'), '2K'],
  [sizeTierOf('3071x2000'), '2K'],
  [sizeTierOf('3072x1024'), '4K'],
  [sizeTierOf('hd'), '4K'],
  [normalizePixelSize(' 0768X1024 '), '768x1024'],
  [normalizePixelSize('12x1024'), ''],
  [normalizePixelSize('0000x1000'), ''],
  [parsePixelSize('2048X1536'), { width: 2048, height: 1536 }],
  [parsePixelSize('0x5'), null],
  [imageResolutionMaxEdge('2048x1536'), 2048],
  [imageResolutionMaxEdge('4k'), 4096],
  [aspectRatioFromOutputSize('2048*1536'), '4:3'],
  [aspectRatioFromOutputSize('4K'), ''],
])('%j is %j', (actual, expected) => {
  expect(actual).toEqual(expected);
});
