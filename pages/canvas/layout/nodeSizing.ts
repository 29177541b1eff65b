import type { CanvasBox, CanvasSize } from '../../../contracts/canvas/CanvasDocument';

/** The sides that a grip moves. */
export type ResizeHandle = 'n' | 's' | 'e' | 'w' | 'ne' | 'nw' | 'se' | 'sw';

const MIN_SIZE = { width: 240, height: 160 };
const MAX_FITTED_SIDE = 640;
export const MAX_SIDE = 8192;

export const isPositive = (value: unknown): value is number =>
  typeof value === 'number' && Number.isFinite(value) && value > 0;

/** The card's size in the proportions of its media; the same object when it already matches. */
export function aspectFitSize(size: CanvasSize, mediaWidth: number, mediaHeight: number): CanvasSize | null {
  if (!isPositive(mediaWidth) || !isPositive(mediaHeight)) return null;
  const ratio = mediaWidth / mediaHeight;
  const hasSize = isPositive(size.width) && isPositive(size.height);
  if (hasSize && Math.abs(size.width - size.height * ratio) <= 1 + ratio) return size;
  const wanted = Math.min(
    MAX_FITTED_SIDE,
    Math.max(MIN_SIZE.width, isPositive(size.width) ? size.width : 320),
  );
  const height = Math.min(MAX_FITTED_SIDE, wanted / ratio);
  return { width: Math.max(1, Math.round(height * ratio)), height: Math.max(1, Math.round(height)) };
}

export function resizeFreely(box: CanvasBox, handle: ResizeHandle, dx: number, dy: number): CanvasBox {
  const growth = growthOf(handle, dx, dy);
  return resized(
    box,
    handle,
    Math.max(MIN_SIZE.width, box.width + growth.width),
    Math.max(MIN_SIZE.height, box.height + growth.height),
  );
}

/** A corner follows the direction in which the pointer moved further, relative to the card's size. */
export function resizeKeepingAspect(box: CanvasBox, handle: ResizeHandle, dx: number, dy: number): CanvasBox {
  const growth = growthOf(handle, dx, dy);
  const [across, down] = [growth.width / box.width, growth.height / box.height];
  const smallest = Math.min(1, Math.max(MIN_SIZE.width / box.width, MIN_SIZE.height / box.height));
  const largest = MAX_SIDE / Math.max(box.width, box.height);
  const scale = Math.min(
    largest,
    Math.max(smallest, 1 + (Math.abs(across) >= Math.abs(down) ? across : down)),
  );
  return resized(box, handle, box.width * scale, box.height * scale);
}

const growthOf = (handle: ResizeHandle, dx: number, dy: number): CanvasSize => ({
  width: handle.includes('e') ? dx : handle.includes('w') ? -dx : 0,
  height: handle.includes('s') ? dy : handle.includes('n') ? -dy : 0,
});

/** The sides opposite the grip stay where they are. */
function resized(box: CanvasBox, handle: ResizeHandle, exactWidth: number, exactHeight: number): CanvasBox {
  const [width, height] = [Math.round(exactWidth), Math.round(exactHeight)];
  return {
    x: Math.round(handle.includes('w') ? box.x + box.width - width : box.x),
    y: Math.round(handle.includes('n') ? box.y + box.height - height : box.y),
    width,
    height,
  };
}
