/*
 * Turns a page's loosely typed slicing request into complete options. Missing or unusable values
 * get defaults, and numbers are rounded and clamped, so later steps needn't check them again.
 */
import type { SliceGeneratedImageRequest } from '../../contracts/bridge/resultChannels';
import { safeFilePart } from '../../contracts/values/safeFilePart';

export interface SliceRequestOptions {
  url: string;
  rows: number;
  cols: number;
  displayOutputCount: number;
  tileRatio: string;
  format: 'png' | 'jpeg';
  quality: number;
  cacheSource: boolean;
  baseName: string;
}

/** What a page asks for, in whole numbers within their limits. */
export function readSliceRequest(request: SliceGeneratedImageRequest): SliceRequestOptions {
  // The grid is read first because it limits the tile count: 2 rows and 3 columns give 6 by
  // default and at most.
  const rows = wholeNumber(request.rows, 1, 1, 6);
  const cols = wholeNumber(request.cols, 1, 1, 6);
  const format = String(request.outputFormat ?? '');
  return {
    url: typeof request.url === 'string' ? request.url : '',
    rows,
    cols,
    displayOutputCount: wholeNumber(request.displayOutputCount, rows * cols, 1, rows * cols),
    tileRatio: String(request.tileRatio ?? '').trim() || '1:1',
    format: format === 'jpeg' || format === 'jpg' ? 'jpeg' : 'png',
    quality: wholeNumber(request.jpegQuality, 92, 70, 96),
    cacheSource: request.cacheSource === true,
    baseName: safeFilePart(request.baseName),
  };
}

/**
 * Zero and NaN both take `otherwise`, before clamping: a quality of 0 gives 92, but 50 gives 70.
 */
const wholeNumber = (value: unknown, otherwise: number, lowest: number, highest: number): number =>
  Math.min(Math.max(Math.round(Number(value)) || otherwise, lowest), highest);
