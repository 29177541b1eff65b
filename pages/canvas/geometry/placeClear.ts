import type { CanvasBox, CanvasPoint, CanvasSize } from '../../../contracts/canvas/CanvasDocument';

export interface Obstacle {
  box: CanvasBox;
  /** Of each covered pixel. A distance of one pixel costs 1. */
  cost: number;
}

/** How much of two ranges is shared. */
const shared = (start: number, length: number, otherStart: number, otherLength: number): number =>
  Math.max(0, Math.min(start + length, otherStart + otherLength) - Math.max(start, otherStart));

/** The place inside the area, as near to the wished one as possible, that covers the least of what must stay clear. */
export function placeClear(
  { width, height }: CanvasSize,
  wished: CanvasPoint,
  area: CanvasBox,
  obstacles: readonly Obstacle[],
): CanvasPoint {
  const within = (at: number, start: number, room: number) => Math.max(start, Math.min(at, start + room));
  // The best place touches an obstacle or the border, unless it is the wished one.
  const xs = [wished.x, ...obstacles.flatMap(({ box }) => [box.x + box.width, box.x - width])];
  const ys = [wished.y, ...obstacles.flatMap(({ box }) => [box.y + box.height, box.y - height])];
  let best = wished;
  let lowest = Infinity;
  for (const x of xs.map((at) => within(at, area.x, area.width - width))) {
    for (const y of ys.map((at) => within(at, area.y, area.height - height))) {
      let cost = Math.hypot(x - wished.x, y - wished.y);
      for (const { box, cost: each } of obstacles)
        cost += each * shared(x, width, box.x, box.width) * shared(y, height, box.y, box.height);
      if (cost < lowest) [best, lowest] = [{ x, y }, cost];
    }
  }
  return best;
}
