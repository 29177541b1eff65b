import type { CanvasNode, CanvasPoint } from '../../../contracts/canvas/CanvasDocument';
import { boxesOverlap, nodeBoxOf, type PortSide } from '../geometry/boardGeometry';
import { NEW_NODE_SIZE } from './canvasNodes';

const ROW_HEIGHT = 248;

/** Places for new nodes beside a node, one below the other and clear of the nodes that are there. */
export function placesBeside(
  source: CanvasNode,
  gap: number,
  count: number,
  nodes: readonly CanvasNode[],
  side: PortSide = 'right',
): CanvasPoint[] {
  const distance = side === 'right' ? source.size.width + gap : -gap - NEW_NODE_SIZE.width;
  const x = source.position.x + distance;
  const boxes = nodes.map(nodeBoxOf);
  const placesFrom = (row: number) =>
    Array.from({ length: count }, (_, index) => ({ x, y: source.position.y + ROW_HEIGHT * (row + index) }));
  const isTaken = (place: CanvasPoint) =>
    boxes.some((box) => boxesOverlap(box, { ...place, ...NEW_NODE_SIZE }));
  let row = 0;
  while (placesFrom(row).some(isTaken)) row += 1;
  return placesFrom(row);
}
