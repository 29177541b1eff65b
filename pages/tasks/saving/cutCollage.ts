/*
 * Turns one collage picture into separate tiles, by either of two routes that give the same kind
 * of Cut. The host is asked first; null from that route means "not cut", and then the page
 * downloads the picture and draws each tile on a canvas. The collage's size travels with the tiles
 * because the buyer show notice is worked out from it.
 */
import { UserRefusal } from '../../../contracts/errors/customerMessage';
import {
  adjustedSliceGridForImage,
  BUYER_SHOW_SOURCE,
  buyerShowSliceNotice,
  cropRectToRatio,
  exactCanvasSizeForRatio,
  type Rect,
  type SliceSpec,
  safeInnerRect,
  tileRects,
  wholePixelRect,
} from '../../../contracts/values/collage';
import type { PixelSize } from '../../../contracts/values/pixelSizes';
import { downloadResultImage, drawingSurface, withImageOf } from '../../api/browserImages';
import type { PreparedImages } from './saveResults';

/**
 * `size` is that of the whole collage, not of a tile. Without it no notice is made.
 */
interface Cut {
  tiles: string[];
  size?: PixelSize;
}

/** The tiles of a collage, row by row. The host cuts it; when it can't, the page does. */
export async function cutCollage(address: string, spec: SliceSpec): Promise<PreparedImages> {
  const { tiles, size } = (await cutInHost(address, spec)) ?? (await cutInPage(address, spec));
  const isBuyerShow = spec.sourceBaseName === BUYER_SHOW_SOURCE;
  const notice =
    isBuyerShow && size && spec.tileRatio
      ? buyerShowSliceNotice(size.width, size.height, spec.tileRatio)
      : '';
  // The notice becomes a property of the tile array itself, so copying the array with a spread or
  // `map` loses it.
  return notice ? Object.assign(tiles, { processingNotice: notice }) : tiles;
}

async function cutInHost(url: string, spec: SliceSpec): Promise<Cut | null> {
  if (!globalThis.orvanta) return null;
  const { sourceBaseName: baseName, rows, cols, displayOutputCount, tileRatio } = spec;
  // Photos are smaller as JPEG; pictures with drawn text stay sharp as PNG.
  const format =
    baseName === BUYER_SHOW_SOURCE ? { outputFormat: 'jpeg', jpegQuality: 92 } : { outputFormat: 'png' };
  const reply = await orvanta
    .sliceGeneratedImage({ url, baseName, rows, cols, displayOutputCount, tileRatio, ...format })
    .catch(() => null);
  // A reply that is ok but has no addresses counts as a failure too, so the page gets its turn.
  return reply?.ok && reply.previewUrls.length > 0
    ? { tiles: reply.previewUrls, size: reply.sourceSize }
    : null;
}

/** Uses the host's geometry, but returns the tiles as data URLs. */
async function cutInPage(address: string, spec: SliceSpec): Promise<Cut> {
  const { sourceBaseName: baseName, rows, cols, tileRatio: ratio, displayOutputCount: count } = spec;
  return withImageOf(await downloadResultImage(address), (image) => {
    const { naturalWidth: width, naturalHeight: height } = image;
    if (!width || !height) throw new UserRefusal('结果图片读取失败，请稍后重试');
    const isWhole = baseName === BUYER_SHOW_SOURCE;
    // With fewer pixels than columns or rows a tile would be narrower than one pixel: 1 pixel over
    // 2 columns leaves half a pixel each.
    if (isWhole && (width < cols || height < rows)) {
      throw new UserRefusal('母图尺寸不足，无法完整四切，请保留原母图');
    }
    const grid = adjustedSliceGridForImage(baseName, rows, cols, ratio, width, height);
    const tiles = tileRects({ width, height }, grid, { count, ratio, baseName }).map((tile) => {
      // The tile is both source and target size, so nothing is trimmed to the ratio or scaled.
      if (isWhole) return drawTile(image, tile, tile);
      // The order matters: the cell is put on whole pixels before it is trimmed to the ratio, and
      // the canvas size comes from the trimmed cell. If safeInnerRect changes the rectangle,
      // drawing scales it to that canvas.
      const cell = wholePixelRect(tile, width, height);
      const inner = cropRectToRatio(cell.x, cell.y, cell.width, cell.height, ratio);
      const size = exactCanvasSizeForRatio(inner.width, inner.height, ratio);
      return drawTile(image, safeInnerRect(inner, width, height), size);
    });
    return { tiles, size: { width, height } };
  });
}

function drawTile(image: HTMLImageElement, from: Rect, { width, height }: PixelSize): string {
  const surface = drawingSurface(width, height);
  if (!surface) throw new UserRefusal('本地处理结果失败，请稍后重试');
  surface.drawImage(image, from.x, from.y, from.width, from.height, 0, 0, width, height);
  return surface.canvas.toDataURL('image/png');
}
