import {
  makeDirectOutputSpec,
  maxGridSizeForEdge,
  type SliceSpec,
  tileSizeFromMotherSize,
} from '../values/collage';
import { imageResolutionMaxEdge, tierPixelSize, whiteFactoryDisplaySize } from '../values/pixelSizes';
import type { PlainRecord } from '../values/records';
import { paramValue } from './formFields';

const COLLAGES = {
  product: { side: 2, ratio: '1:1' },
  buyer_show: { side: 2, ratio: '1:1' },
  detail: { side: 3, ratio: '3:4' },
};

const isCollagePage = (page: string): page is keyof typeof COLLAGES => Object.hasOwn(COLLAGES, page);

/** How the result of a page becomes pictures: cut from one collage, or used as it comes. */
export function legacySliceSpec(page: string, params: PlainRecord = {}): SliceSpec {
  const baseName = `${page}_source`;
  if (!isCollagePage(page)) {
    const ratio = paramValue(params, page === 'video' ? '画面比例' : '输出比例', '1:1');
    return makeDirectOutputSpec({ count: 1, ratio: page === 'white' ? '1:1' : ratio, baseName });
  }
  const { side, ratio } = COLLAGES[page];
  return {
    serverOutputCount: 1,
    displayOutputCount: side * side,
    rows: side,
    cols: side,
    tileRatio: paramValue(params, '输出比例', ratio),
    sourceBaseName: baseName,
    singleOutput: false,
  };
}

type Grid = Pick<SliceSpec, 'rows' | 'cols' | 'tileRatio'>;

/** The largest collage of the tier that divides into whole tiles; the tier itself when there is none. */
export const nanoRequestSizeForSlice = (grid: Grid, ratio: string, tier = '4K'): string =>
  maxGridSizeForEdge(grid.cols, grid.rows, grid.tileRatio || ratio, imageResolutionMaxEdge(tier)) || tier;

export const gptRequestSizeForSlice = (grid: Grid, ratio: string): string =>
  tierPixelSize(grid.tileRatio || ratio, '1K');

export const productGptFastRequestSize = (ratio: string): string => tierPixelSize(ratio, '2K');

/** The size to request, so that the collage divides into whole tiles. */
export function requestSizeForImageModel(model: string, grid: Grid, ratio: string, tier = '4K'): string {
  if (model === 'image_gpt_fast') return productGptFastRequestSize(ratio);
  return model === 'image_gpt'
    ? gptRequestSizeForSlice(grid, ratio)
    : nanoRequestSizeForSlice(grid, ratio, tier);
}

/** What a form says about the size of one finished picture. */
export function estimatedOutputSizeForPage(page: string, ratio: string, model: string): string {
  if (page === 'white') return whiteFactoryDisplaySize;
  if (page !== 'product' && page !== 'detail') return '以服务端返回为准';
  const grid = { ...legacySliceSpec(page), tileRatio: ratio };
  const isWhole = page === 'product' && model === 'image_gpt_fast';
  const size = requestSizeForImageModel(model, grid, ratio);
  return isWhole ? tileSizeFromMotherSize(size, 1, 1) : tileSizeFromMotherSize(size, grid.cols, grid.rows);
}
