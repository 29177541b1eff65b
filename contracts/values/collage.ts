import { UserRefusal } from '../errors/customerMessage';
import { type PixelSize, parsePixelSize } from './pixelSizes';

// A collage ("母图") is one picture that holds a grid of separate ones: it is charged as one picture, and the client cuts
// it. Host and page share these functions, so that both produce the same tiles.

/** How the pictures of one task become the pictures that the user sees. */
export interface SliceSpec {
  serverOutputCount: number;
  displayOutputCount: number;
  rows: number;
  cols: number;
  /** Width to height of one tile, such as "3:4". */
  tileRatio: string;
  sourceBaseName: string;
  /** The pictures are used as they come. */
  singleOutput: boolean;
}

export interface SliceGrid {
  rows: number;
  cols: number;
}

export interface Rect {
  x: number;
  y: number;
  width: number;
  height: number;
}

export function makeDirectOutputSpec(output: { count: number; ratio: string; baseName: string }): SliceSpec {
  return {
    serverOutputCount: output.count,
    displayOutputCount: output.count,
    rows: 1,
    cols: 1,
    tileRatio: output.ratio,
    sourceBaseName: output.baseName,
    singleOutput: true,
  };
}

function ratioTerms(ratio: string): PixelSize | null {
  const [width = 0, height = 0] = ratio.split(':').map(Number);
  return width > 0 && height > 0 && Number.isFinite(width * height) ? { width, height } : null;
}

/** The ratio in whole numbers; a text that is no ratio counts as 1:1. */
export function ratioParts(ratio: string): PixelSize {
  const terms = ratioTerms(ratio);
  const [width, height] = [Math.round(terms?.width ?? 1), Math.round(terms?.height ?? 1)];
  return width > 0 && height > 0 ? { width, height } : { width: 1, height: 1 };
}

export function ratioNumber(ratio: string): number {
  const { width, height } = ratioParts(ratio);
  return width / height;
}

/** The sides of a tile are whole multiples of its ratio, in steps that image models can draw. */
const TILE_STEP = 16;
const MOTHER_MAX_SIDE_PX = 3840;
const MOTHER_MAX_PIXELS = 3840 * 2160;

function largestGridSize(
  cols: number,
  rows: number,
  tileRatio: string,
  maxSide: number,
  maxPixels: number,
): string {
  const terms = ratioTerms(tileRatio);
  if (!terms || !(cols > 0) || !(rows > 0)) return '';
  const tileWidth = terms.width * TILE_STEP;
  const tileHeight = terms.height * TILE_STEP;
  const bySide = maxSide / Math.max(cols * tileWidth, rows * tileHeight);
  const byArea = Math.sqrt(maxPixels / (cols * tileWidth * rows * tileHeight));
  const scale = Math.floor(Math.min(bySide, byArea));
  if (scale < 1) return '';
  // Rounding each tile, not the whole, keeps the tiles equal when a ratio has fractions.
  return `${cols * Math.floor(tileWidth * scale)}x${rows * Math.floor(tileHeight * scale)}`;
}

/** The largest collage whose longer side fits; an empty text when none does. */
export const maxGridSizeForEdge = (cols: number, rows: number, tileRatio: string, maxEdge: number): string =>
  largestGridSize(cols, rows, tileRatio, maxEdge, Number.POSITIVE_INFINITY);

/** The largest collage that models with a limit on the pixel count accept; an empty text when there is none. */
export const motherPixelSizeForGrid = (cols: number, rows: number, tileRatio: string): string =>
  largestGridSize(cols, rows, tileRatio, MOTHER_MAX_SIDE_PX, MOTHER_MAX_PIXELS);

/** "4096x4096" in 2 × 2 gives "2048*2048". A tier such as "4K" has no tile size and stays as it is. */
export function tileSizeFromMotherSize(size: string, cols: number, rows: number): string {
  const [width = Number.NaN, height = Number.NaN] = size.split('x').map(Number);
  if (!Number.isFinite(width) || !Number.isFinite(height) || !(cols > 0) || !(rows > 0)) {
    return size.replace('x', '*');
  }
  return `${Math.floor(width / cols)}*${Math.floor(height / rows)}`;
}

/**
 * Detail collages of six tiles sometimes come back with rows and columns swapped, which the aspect ratio reveals. The
 * margin keeps the requested grid when both fit about equally.
 */
export function adjustedSliceGridForImage(
  baseName: string,
  rows: number,
  cols: number,
  tileRatio: string,
  imageWidth: number,
  imageHeight: number,
): SliceGrid {
  const mayBeSwapped = baseName.includes('detail_source') && rows * cols === 6 && rows !== cols;
  if (!mayBeSwapped || !imageWidth || !imageHeight) return { rows, cols };
  const tile = ratioNumber(tileRatio);
  const actual = imageWidth / imageHeight;
  const distanceAsAsked = Math.abs(actual - (cols * tile) / rows);
  const distanceSwapped = Math.abs(actual - (rows * tile) / cols);
  return distanceSwapped + 0.08 < distanceAsAsked ? { rows: cols, cols: rows } : { rows, cols };
}

/** Identifies a collage of buyer-show photos, which is cut without cropping. */
export const BUYER_SHOW_SOURCE = 'buyer_show_source';

/**
 * The first `count` tiles of a collage, row by row. Buyer-show photos share out every pixel, so neighbours may
 * differ by one; other tiles are cropped to their ratio and have fractions, see `wholePixelRect`.
 */
export function tileRects(
  image: PixelSize,
  { rows, cols }: SliceGrid,
  tile: { count: number; ratio: string; baseName: string },
): Rect[] {
  const wholeTiles = tile.baseName === BUYER_SHOW_SOURCE;
  const edge = (index: number, parts: number, length: number): number =>
    wholeTiles ? Math.floor((index * length) / parts) : (index * length) / parts;
  return Array.from({ length: Math.min(tile.count, rows * cols) }, (_, index) => {
    const [row, col] = [Math.floor(index / cols), index % cols];
    const [x, y] = [edge(col, cols, image.width), edge(row, rows, image.height)];
    const width = edge(col + 1, cols, image.width) - x;
    const height = edge(row + 1, rows, image.height) - y;
    return wholeTiles ? { x, y, width, height } : cropRectToRatio(x, y, width, height, tile.ratio);
  });
}

/** The size of each file that a square grid is cut into: "256 × 341". Empty if the collage's pixels aren't known. */
export function tileFileSize(motherSize: string, side: number, ratio: string): string {
  const mother = parsePixelSize(motherSize);
  if (!mother) return '';
  const { width, height } = cropRectToRatio(0, 0, mother.width / side, mother.height / side, ratio);
  return `${Math.round(width)} × ${Math.round(height)}`;
}

/** The largest rectangle of the ratio inside the given one, around the same centre. */
export function cropRectToRatio(x: number, y: number, width: number, height: number, ratio: string): Rect {
  const target = ratioNumber(ratio);
  const current = width / height;
  if (Math.abs(current - target) < 0.0001) return { x, y, width, height };
  if (current > target) {
    const narrower = height * target;
    return { x: x + (width - narrower) / 2, y, width: narrower, height };
  }
  const lower = width / target;
  return { x, y: y + (height - lower) / 2, width, height: lower };
}

/** The part of a rectangle that lies in the image, never empty. */
export function safeInnerRect(rect: Rect, imageWidth: number, imageHeight: number): Rect {
  const x = Math.min(Math.max(rect.x, 0), imageWidth - 1);
  const y = Math.min(Math.max(rect.y, 0), imageHeight - 1);
  return {
    x,
    y,
    width: Math.max(1, Math.min(rect.width, imageWidth - x)),
    height: Math.max(1, Math.min(rect.height, imageHeight - y)),
  };
}

export function wholePixelRect(rect: Rect, imageWidth: number, imageHeight: number): Rect {
  const [x, y] = [Math.round(rect.x), Math.round(rect.y)];
  const [width, height] = [Math.round(rect.width), Math.round(rect.height)];
  return safeInnerRect({ x, y, width, height }, imageWidth, imageHeight);
}

/** The largest size of exactly the ratio that fits. */
export function exactCanvasSizeForRatio(width: number, height: number, ratio: string): PixelSize {
  const parts = ratioParts(ratio);
  const scale = Math.max(1, Math.floor(Math.min(width / parts.width, height / parts.height)));
  return { width: parts.width * scale, height: parts.height * scale };
}

/** @public */
export function validateCanvasRatio(width: number, height: number, ratio: string): void {
  const parts = ratioParts(ratio);
  if (width * parts.height !== height * parts.width) {
    throw new UserRefusal('本地裁剪比例校验失败，请稍后重试');
  }
}

/** What the user should know about a buyer-show collage that doesn't divide evenly; otherwise an empty text. */
export function buyerShowSliceNotice(width: number, height: number, ratio: string): string {
  const parts = ratioParts(ratio);
  if (width * parts.height !== height * parts.width) {
    return `母图实际 ${width}×${height}，与所选 ${ratio} 不同；已完整四切，未裁边或缩放`;
  }
  const isEven = width % 2 === 0 && height % 2 === 0;
  return isEven ? '' : `母图实际 ${width}×${height}，已完整四切，部分边长相差 1 像素`;
}
