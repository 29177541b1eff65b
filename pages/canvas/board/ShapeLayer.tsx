/*
 * Paints the whole scene into one canvas, edges first and cards over them, leaving out the dragged
 * node and its edges. `useCanvasPainting` sets up the context so that the paint callback works in
 * world units, while the bitmap is sized by `area` times `zoom`. The element's own transform then
 * undoes that zoom, which lets the canvas lie on the board in world units. It takes no pointer
 * events, so presses reach the board, which finds these cards by position.
 */
import { memo } from 'react';
import type { CanvasNode } from '../../../contracts/canvas/CanvasDocument';
import { isNodeRunning } from '../document/canvasNodes';
import { nodeBoxOf } from '../geometry/boardGeometry';
import { edgeEndpoints, edgeHandleLength } from '../geometry/edgeGeometry';
import { type Region, type Scene, touchesNode } from '../geometry/scene';
import { useCanvasPainting } from './useCanvasPainting';

interface ShapeLayerProps {
  scene: Scene;
  region: Region;
  /** The node being dragged: it and its edges are drawn as elements. */
  omittedId: string | null;
}

const CARD_RADIUS = 12;

/** Cards and edges seen from far away, painted into one bitmap that pan and zoom only transform. */
export const ShapeLayer = memo(function ShapeLayer({
  scene,
  region: { area, zoom },
  omittedId,
}: ShapeLayerProps) {
  const size = { width: Math.round(area.width * zoom), height: Math.round(area.height * zoom) };
  const ref = useCanvasPainting(area, size, (context, token) => {
    context.strokeStyle = token('--edge');
    // The width is in world units. At zoom 0.1 it is 7.5, or 0.75 pixels on screen; from zoom 0.25
    // upwards the minimum of 3 applies.
    context.lineWidth = Math.max(3, 0.75 / zoom);
    for (const edge of scene.edges) {
      if (touchesNode(edge, omittedId)) continue;
      const { start, end } = edgeEndpoints(nodeBoxOf(edge.source), nodeBoxOf(edge.target));
      const handle = edgeHandleLength(start.x, end.x);
      context.beginPath();
      context.moveTo(start.x, start.y);
      context.bezierCurveTo(start.x + handle, start.y, end.x - handle, end.y, end.x, end.y);
      context.stroke();
    }
    // Corners under two pixels cannot be seen, and plain rectangles paint several times faster.
    const rounded = CARD_RADIUS * zoom >= 2;
    // Grouping looks up each colour in the theme once instead of once per card.
    for (const [color, nodes] of nodesByColor(scene.nodes)) {
      context.fillStyle = token(color);
      for (const { id, position, size } of nodes) {
        if (id === omittedId) continue;
        if (rounded) {
          context.beginPath();
          context.roundRect(position.x, position.y, size.width, size.height, CARD_RADIUS);
          context.fill();
        } else context.fillRect(position.x, position.y, size.width, size.height);
      }
    }
  });
  // An area 1000 units wide at zoom 0.1 gives an element 100 pixels wide, which `scale(10)` brings
  // back to 1000. The translation comes first so that it is not scaled too.
  const transform = `translate(${area.x}px, ${area.y}px) scale(${1 / zoom})`;
  return (
    <canvas
      ref={ref}
      style={{ ...size, position: 'absolute', transformOrigin: '0 0', transform, pointerEvents: 'none' }}
    />
  );
});

function nodesByColor(nodes: readonly CanvasNode[]): Map<string, CanvasNode[]> {
  const groups = new Map<string, CanvasNode[]>();
  for (const node of nodes) {
    const color = colorOf(node);
    const group = groups.get(color);
    if (group) group.push(node);
    else groups.set(color, [node]);
  }
  return groups;
}

/**
 * A running node takes the accent colour even if its status is failed; the type decides only when
 * neither holds.
 */
function colorOf(node: CanvasNode): string {
  if (isNodeRunning(node)) return '--accent';
  if (node.status === 'failed') return '--bad';
  return node.type === 'markdown' ? '--line-strong' : '--ink-off';
}
