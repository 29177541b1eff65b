import type {
  CanvasBox,
  CanvasPoint,
  CanvasSize,
  CanvasViewport,
} from '../../../contracts/canvas/CanvasDocument';

export type PortSide = 'left' | 'right';

export interface PortHit {
  id: string;
  side: PortSide;
  center: CanvasPoint;
  distance: number;
}

export const PORT_SIDES: readonly PortSide[] = ['left', 'right'];
export const ZOOM_STEP = 1.2;
const TITLE_HEIGHT = 26;

export const clampZoom = (zoom: number): number =>
  Number.isFinite(zoom) ? Math.min(3, Math.max(0.1, zoom)) : 1;

export const nodeBoxOf = ({ position, size }: { position: CanvasPoint; size: CanvasSize }): CanvasBox => ({
  x: position.x,
  y: position.y,
  width: size.width,
  height: size.height,
});

export const portPoint = (box: CanvasBox, side: PortSide): CanvasPoint => ({
  x: side === 'left' ? box.x : box.x + box.width,
  y: box.y + box.height / 2,
});

/** Boxes that only touch do not overlap. */
export const boxesOverlap = (a: CanvasBox, b: CanvasBox): boolean =>
  a.x < b.x + b.width && a.x + a.width > b.x && a.y < b.y + b.height && a.y + a.height > b.y;

export const boxContains = (box: CanvasBox, { x, y }: CanvasPoint): boolean =>
  x >= box.x && x <= box.x + box.width && y >= box.y && y <= box.y + box.height;

export const centerOf = ({ x, y, width, height }: CanvasBox): CanvasPoint => ({
  x: x + width / 2,
  y: y + height / 2,
});

export const growBox = (box: CanvasBox, margin: number): CanvasBox => ({
  x: box.x - margin,
  y: box.y - margin,
  width: box.width + 2 * margin,
  height: box.height + 2 * margin,
});

export const boxBetween = (a: CanvasPoint, b: CanvasPoint): CanvasBox => ({
  x: Math.min(a.x, b.x),
  y: Math.min(a.y, b.y),
  width: Math.abs(a.x - b.x),
  height: Math.abs(a.y - b.y),
});

/** The row above a card that holds its title. */
export const titleBoxOf = ({ x, y, width }: CanvasBox): CanvasBox => ({
  x,
  y: y - TITLE_HEIGHT,
  width,
  height: TITLE_HEIGHT,
});

export function boundingBox(boxes: readonly CanvasBox[]): CanvasBox | null {
  if (boxes.length === 0) return null;
  let [left, top, right, bottom] = [Infinity, Infinity, -Infinity, -Infinity];
  for (const box of boxes) {
    left = Math.min(left, box.x);
    top = Math.min(top, box.y);
    right = Math.max(right, box.x + box.width);
    bottom = Math.max(bottom, box.y + box.height);
  }
  return { x: left, y: top, width: right - left, height: bottom - top };
}

/** On equal distances the first port visited wins: candidates in order, left before right. */
export function nearestPort(
  point: CanvasPoint,
  candidates: readonly { id: string; box: CanvasBox }[],
  { excludeId, maxDistance = 80 }: { excludeId?: string; maxDistance?: number } = {},
): PortHit | null {
  let best: PortHit | null = null;
  for (const { id, box } of candidates) {
    if (id === excludeId) continue;
    for (const side of PORT_SIDES) {
      const center = portPoint(box, side);
      const distance = Math.hypot(center.x - point.x, center.y - point.y);
      if (distance <= maxDistance && (!best || distance < best.distance))
        best = { id, side, center, distance };
    }
  }
  return best;
}

/** Both points are relative to the board's top-left corner. */
export const screenToWorld = (point: CanvasPoint, { x, y, zoom }: CanvasViewport): CanvasPoint => ({
  x: (point.x - x) / zoom,
  y: (point.y - y) / zoom,
});

export const worldToScreen = (point: CanvasPoint, { x, y, zoom }: CanvasViewport): CanvasPoint => ({
  x: point.x * zoom + x,
  y: point.y * zoom + y,
});

export const boxOnScreen = (box: CanvasBox, viewport: CanvasViewport): CanvasBox => ({
  ...worldToScreen(box, viewport),
  width: box.width * viewport.zoom,
  height: box.height * viewport.zoom,
});

/** The part of the world that a board of this size shows. */
export function visibleArea(viewport: CanvasViewport, stage: CanvasSize): CanvasBox {
  const zoom = viewport.zoom || 1;
  return {
    x: -viewport.x / zoom,
    y: -viewport.y / zoom,
    width: stage.width / zoom,
    height: stage.height / zoom,
  };
}

/** The world point under the anchor stays there, also when the zoom limits cut the step short. */
export function zoomAround(viewport: CanvasViewport, anchor: CanvasPoint, factor: number): CanvasViewport {
  const zoom = clampZoom(viewport.zoom * factor);
  const ratio = zoom / viewport.zoom;
  return {
    x: anchor.x - (anchor.x - viewport.x) * ratio,
    y: anchor.y - (anchor.y - viewport.y) * ratio,
    zoom,
  };
}

/** Centres the boxes in the stage, below the height kept free, as large as the margin and the zoom limits allow. */
export function fitViewport(
  boxes: readonly CanvasBox[],
  stage: CanvasSize,
  margin = 80,
  freeAbove = 0,
): CanvasViewport {
  const bounds = boundingBox(boxes);
  if (!bounds) return { x: 0, y: 0, zoom: 1 };
  const [width, height] = [Math.max(1, bounds.width), Math.max(1, bounds.height)];
  const room = {
    width: Math.max(1, stage.width - 2 * margin),
    height: Math.max(1, stage.height - freeAbove - 2 * margin),
  };
  const zoom = clampZoom(Math.min(room.width / width, room.height / height));
  return {
    x: margin - bounds.x * zoom + (room.width - width * zoom) / 2,
    y: freeAbove + margin - bounds.y * zoom + (room.height - height * zoom) / 2,
    zoom,
  };
}
