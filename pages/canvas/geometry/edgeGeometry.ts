import type { CanvasBox, CanvasPoint } from '../../../contracts/canvas/CanvasDocument';
import { boxBetween, portPoint } from './boardGeometry';

export interface EdgeEnds {
  start: CanvasPoint;
  end: CanvasPoint;
}

/** Points at equal distances along a path, from its start to its end. */
export interface SampledPath {
  points: readonly CanvasPoint[];
  totalLength: number;
}

const SAMPLE_INTERVALS = 80;
const SEGMENT_PIECES = 12;

/** An edge leaves on the side that faces its target; equal centres count as rightward. */
export function edgeEndpoints(source: CanvasBox, target: CanvasBox): EdgeEnds {
  const rightward = target.x + target.width / 2 >= source.x + source.width / 2;
  return {
    start: portPoint(source, rightward ? 'right' : 'left'),
    end: portPoint(target, rightward ? 'left' : 'right'),
  };
}

export const edgeHandleLength = (startX: number, endX: number): number =>
  Math.max(56, Math.abs(endX - startX) * 0.28);

export function edgePathData(start: CanvasPoint, end: CanvasPoint): string {
  const handle = edgeHandleLength(start.x, end.x);
  return `M ${start.x},${start.y} C ${start.x + handle},${start.y} ${end.x - handle},${end.y} ${end.x},${end.y}`;
}

/** Encloses the curve's control points, and therefore the curve. */
export function edgeBounds({ start, end }: EdgeEnds): CanvasBox {
  const chord = boxBetween(start, end);
  const handle = edgeHandleLength(start.x, end.x);
  return { ...chord, x: chord.x - handle, width: chord.width + 2 * handle };
}

/** Null for a path that has no length or cannot be measured. */
export function samplePath(pathData: string): SampledPath | null {
  try {
    const path = document.createElementNS('http://www.w3.org/2000/svg', 'path');
    path.setAttribute('d', pathData);
    const totalLength = path.getTotalLength();
    if (!Number.isFinite(totalLength) || totalLength <= 0) return null;
    const points = Array.from({ length: SAMPLE_INTERVALS + 1 }, (_, index) => {
      const { x, y } = path.getPointAtLength((totalLength * index) / SAMPLE_INTERVALS);
      return { x, y };
    });
    return { points, totalLength };
  } catch {
    return null;
  }
}

export function pointAtLength({ points, totalLength }: SampledPath, distance: number): CanvasPoint {
  const position = (Math.min(totalLength, Math.max(0, distance)) / totalLength) * (points.length - 1);
  const index = Math.floor(position);
  const from = points[index] ?? { x: 0, y: 0 };
  const to = points[index + 1] ?? from;
  const fraction = position - index;
  return { x: from.x + (to.x - from.x) * fraction, y: from.y + (to.y - from.y) * fraction };
}

/** A polyline along the path. Parts beyond the path's end collapse onto the end point. */
export function flowSegmentPath(sample: SampledPath, from: number, length: number): string {
  return Array.from({ length: SEGMENT_PIECES + 1 }, (_, piece) => {
    const { x, y } = pointAtLength(sample, from + (length * piece) / SEGMENT_PIECES);
    return `${piece === 0 ? 'M' : 'L'} ${x},${y}`;
  }).join(' ');
}
