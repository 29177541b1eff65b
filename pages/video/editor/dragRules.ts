import type { CanvasPoint } from '../../../contracts/canvas/CanvasDocument';
import { clamp } from '../../../contracts/values/clamp';
import type { CropRect } from './EditorProject';

export interface TrimRange {
  sourceInUs: number;
  sourceOutUs: number;
}

export type TrimGrip = 'start' | 'end' | 'range';
export const CROP_SIDES = ['n', 'e', 's', 'w', 'ne', 'nw', 'se', 'sw'] as const;
export type CropGrip = (typeof CROP_SIDES)[number] | 'move';

const MIN_CROP = 0.02;

/** The range after one of its grips has travelled by `deltaUs`. */
export function dragRange(
  { sourceInUs: start, sourceOutUs: end }: TrimRange,
  grip: TrimGrip,
  deltaUs: number,
  { minimumDurationUs, durationUs }: { minimumDurationUs: number; durationUs: number },
): TrimRange {
  if (grip === 'start') {
    return { sourceInUs: clamp(start + deltaUs, 0, Math.max(0, end - minimumDurationUs)), sourceOutUs: end };
  }
  if (grip === 'end') {
    return { sourceInUs: start, sourceOutUs: clamp(end + deltaUs, start + minimumDurationUs, durationUs) };
  }
  const sourceInUs = clamp(start + deltaUs, 0, durationUs - (end - start));
  return { sourceInUs, sourceOutUs: sourceInUs + end - start };
}

/** The rectangle after one of its grips has travelled by a fraction of the frame. */
export function dragCrop(rect: CropRect, grip: CropGrip, travel: CanvasPoint): CropRect {
  function along(start: number, size: number, delta: number, [near, far]: string): [number, number] {
    if (grip === 'move') return [clamp(start + delta, 0, 1 - size), size];
    if (far && grip.includes(far)) return [start, clamp(size + delta, MIN_CROP, 1 - start)];
    if (!near || !grip.includes(near)) return [start, size];
    const moved = Math.max(0, Math.min(start + delta, start + size - MIN_CROP));
    return [moved, size + start - moved];
  }
  const [x, width] = along(rect.x, rect.width, travel.x, 'we');
  const [y, height] = along(rect.y, rect.height, travel.y, 'ns');
  return { x, y, width, height };
}

/** The largest centred rectangle with a ratio such as "16:9". */
export function cropForRatio(ratio: string, sourceWidth: number, sourceHeight: number): CropRect {
  const [across = 1, down = 1] = ratio.split(':').map(Number);
  const share = (across * sourceHeight) / (down * sourceWidth);
  const [width, height] = share < 1 ? [share, 1] : [1, 1 / share];
  return { x: (1 - width) / 2, y: (1 - height) / 2, width, height };
}
