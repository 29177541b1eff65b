/*
 * Computes how a picture is cut into tiles, without writing a file. The requested rows and columns
 * are first adjusted to the picture, and the tiles follow from that adjusted grid, which is
 * returned too because it can differ from the wish.
 */
import type { PixelSize } from '../../contracts/bridge/resultChannels';
import {
  adjustedSliceGridForImage,
  BUYER_SHOW_SOURCE,
  type SliceGrid,
  tileRects,
  wholePixelRect,
} from '../../contracts/values/collage';
import { twoDigits } from '../../contracts/values/twoDigits';
import type { SliceRequestOptions } from './readSliceRequest';
import type { SliceJob } from './writeSliceJobs';

/** The rectangle and file name of each tile. `stem` is shared by all. */
export function planSlices(
  image: PixelSize,
  wish: SliceRequestOptions,
  stem: string,
): { grid: SliceGrid; jobs: SliceJob[] } {
  const { baseName, tileRatio, displayOutputCount: count } = wish;
  const grid = adjustedSliceGridForImage(
    baseName,
    wish.rows,
    wish.cols,
    tileRatio,
    image.width,
    image.height,
  );
  // With fewer pixels than columns or rows, some tile would have no whole pixel of its own.
  if (baseName === BUYER_SHOW_SOURCE && (image.width < grid.cols || image.height < grid.rows)) {
    throw new Error('母图尺寸不足，无法完整四切，请保留原母图');
  }
  const ending = wish.format === 'png' ? 'png' : 'jpg';
  // `index` counts from 0 but the names from 1, so the first tile ends in `_01`.
  const jobs = tileRects(image, grid, { count, ratio: tileRatio, baseName }).map((rect, index) => ({
    index,
    outputPath: `${stem}_${twoDigits(index + 1)}.${ending}`,
    ...wholePixelRect(rect, image.width, image.height),
  }));
  return { grid, jobs };
}
