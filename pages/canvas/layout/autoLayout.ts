import type { ElkNode } from 'elkjs/lib/elk-api';
import type { CanvasBox, CanvasPoint, CanvasSize } from '../../../contracts/canvas/CanvasDocument';
import { UserRefusal } from '../../../contracts/errors/customerMessage';
import { asPlainObject } from '../../../contracts/values/records';
import { isPositive, MAX_SIDE } from './nodeSizing';
import { runLayoutEngine } from './runLayoutEngine';

export interface LayoutNode extends CanvasBox {
  id: string;
  type: string;
  current_payload?: { attributes?: unknown } | null;
}

export interface LayoutGraph {
  nodes: readonly LayoutNode[];
  edges: readonly { source: string; target: string }[];
}

/** New positions by node id. Nodes without an entry stay where they are. */
export type LayoutResult = ReadonlyMap<string, CanvasPoint>;

const LAYOUT_OPTIONS = {
  'elk.algorithm': 'layered',
  'elk.direction': 'RIGHT',
  'elk.spacing.nodeNode': '88',
  'elk.spacing.edgeNode': '56',
  'elk.layered.spacing.nodeNodeBetweenLayers': '156',
  'elk.separateConnectedComponents': 'true',
  'elk.layered.nodePlacement.strategy': 'NETWORK_SIMPLEX',
};
const CANVAS_ANCHOR = { x: 140, y: 120 };
const GRID = 12;
/** Room around a card for its ports and its title. */
const PADDING = { width: 96, height: 68 };

/** Arranges the nodes in layers from left to right. A selection keeps its top-left corner. */
export async function autoLayout(
  graph: LayoutGraph,
  selectedIds?: ReadonlySet<string>,
  runEngine: (root: ElkNode) => Promise<ElkNode> = runLayoutEngine,
): Promise<LayoutResult> {
  const nodes = graph.nodes.filter(({ id }) => selectedIds?.has(id) ?? true);
  if (nodes.length === 0) return new Map();
  const ids = new Set(nodes.map(({ id }) => id));
  const { children = [] } = await runEngine({
    id: 'canvas-virtual-root',
    layoutOptions: LAYOUT_OPTIONS,
    children: nodes.map((node) => ({ id: node.id, ...layoutBoxOf(node) })),
    edges: graph.edges
      .filter(({ source, target }) => ids.has(source) && ids.has(target))
      .map(({ source, target }, index) => ({
        id: `canvas-edge-${index}`,
        sources: [source],
        targets: [target],
      })),
  });
  const placed = children.map(({ id, x = Number.NaN, y = Number.NaN }) => {
    if (!Number.isFinite(x) || !Number.isFinite(y)) throw new UserRefusal(`布局未返回节点坐标：${id}`);
    return { id, x, y };
  });
  const anchor = selectedIds ? topLeftOf(nodes) : CANVAS_ANCHOR;
  const corner = topLeftOf(placed);
  const snap = (value: number) => GRID * Math.round(value / GRID);
  return new Map(
    placed.map(({ id, x, y }) => [
      id,
      { x: snap(x + anchor.x - corner.x), y: snap(y + anchor.y - corner.y) },
    ]),
  );
}

export const layoutChanged = (graph: LayoutGraph, result: LayoutResult, threshold = 4): boolean =>
  graph.nodes.some(({ id, x, y }) => {
    const next = result.get(id);
    return next !== undefined && (Math.abs(next.x - x) > threshold || Math.abs(next.y - y) > threshold);
  });

export function layoutBoxOf(node: LayoutNode): CanvasSize {
  const { width, height } = isPositive(node.width) && isPositive(node.height) ? node : estimatedSize(node);
  return { width: width + PADDING.width, height: height + PADDING.height };
}

/** For a node whose stored size is unusable. */
function estimatedSize(node: LayoutNode): CanvasSize {
  const width = Math.min(MAX_SIDE, Math.max(320, isPositive(node.width) ? node.width : 320));
  const attributes = asPlainObject(node.current_payload?.attributes);
  const mediaWidth = Number(attributes.width_px ?? attributes.width);
  const mediaHeight = Number(attributes.height_px ?? attributes.height);
  if (node.type !== 'markdown' && isPositive(mediaWidth) && isPositive(mediaHeight)) {
    return { width, height: Math.max(1, Math.round((width * mediaHeight) / mediaWidth)) };
  }
  return { width, height: isPositive(node.height) ? node.height : 220 };
}

const topLeftOf = (points: readonly CanvasPoint[]): CanvasPoint =>
  points.reduce((corner, { x, y }) => ({ x: Math.min(corner.x, x), y: Math.min(corner.y, y) }), {
    x: Infinity,
    y: Infinity,
  });
