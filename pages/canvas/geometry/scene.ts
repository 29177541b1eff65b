import type {
  CanvasBox,
  CanvasEdge,
  CanvasNode,
  CanvasPoint,
  CanvasSize,
  CanvasViewport,
} from '../../../contracts/canvas/CanvasDocument';
import { boxContains, boxesOverlap, growBox, nodeBoxOf, visibleArea } from './boardGeometry';
import { edgeBounds, edgeEndpoints } from './edgeGeometry';

/** The part of the world that is rendered, and the zoom it was chosen for. */
export interface Region {
  area: CanvasBox;
  zoom: number;
  /** The lowest zoom since the view was last at rest: shapes become cards only when the wheel stops. */
  detailZoom: number;
}

export interface SceneEdge {
  edge: CanvasEdge;
  source: CanvasNode;
  target: CanvasNode;
  bounds: CanvasBox;
}

export interface Scene {
  nodes: readonly CanvasNode[];
  edges: readonly SceneEdge[];
}

/** Below this zoom edges ignore the pointer, and the cards of a large canvas are plain shapes. */
export const LOW_DETAIL_ZOOM = 0.4;
/** Below this zoom the cards of every canvas are plain shapes. */
const SHAPES_ZOOM = 0.12;
const LARGE_CANVAS_NODES = 100;

/** Screen pixels rendered beyond each side of the board. */
const MARGIN = 320;
/** The region moves before its edge comes this close, so that titles and shadows never pop in. */
const MIN_MARGIN = 80;
const MAX_ZOOM_DRIFT = 1.5;

/** Returns the previous region while it still serves, so that most steps of a pan or zoom render nothing. */
export function nextRegion(
  previous: Region | null,
  viewport: CanvasViewport,
  stage: CanvasSize,
  moving: boolean,
): Region {
  const zoom = viewport.zoom || 1;
  const visible = visibleArea(viewport, stage);
  const detailZoom = moving && previous ? Math.min(zoom, previous.detailZoom) : zoom;
  if (previous) {
    const { x, y, width, height } = growBox(visible, MIN_MARGIN / zoom);
    const covers =
      boxContains(previous.area, { x, y }) && boxContains(previous.area, { x: x + width, y: y + height });
    const drift = Math.max(zoom / previous.zoom, previous.zoom / zoom);
    const sameDetail = [SHAPES_ZOOM, LOW_DETAIL_ZOOM].every(
      (limit) => detailZoom < limit === previous.detailZoom < limit,
    );
    if (covers && sameDetail && drift <= (moving ? MAX_ZOOM_DRIFT : 1)) return previous;
  }
  return { area: growBox(visible, MARGIN / zoom), zoom, detailZoom };
}

export const drawsShapes = (zoom: number, nodeCount: number): boolean =>
  zoom < (nodeCount > LARGE_CANVAS_NODES ? LOW_DETAIL_ZOOM : SHAPES_ZOOM);

/** Joins each edge with its nodes. An edge with a missing node is dropped. */
export function buildScene(nodes: readonly CanvasNode[], edges: readonly CanvasEdge[]): Scene {
  const nodesById = new Map(nodes.map((node) => [node.id, node]));
  const joined: SceneEdge[] = [];
  for (const edge of edges) {
    const source = nodesById.get(edge.source_node_id);
    const target = nodesById.get(edge.target_node_id);
    if (!source || !target) continue;
    joined.push({
      edge,
      source,
      target,
      bounds: edgeBounds(edgeEndpoints(nodeBoxOf(source), nodeBoxOf(target))),
    });
  }
  return { nodes, edges: joined };
}

/** An edge that crosses the area is kept even when both its nodes lie outside. */
export const sceneWithin = (scene: Scene, area: CanvasBox): Scene => ({
  nodes: scene.nodes.filter((node) => boxesOverlap(nodeBoxOf(node), area)),
  edges: scene.edges.filter(({ bounds }) => boxesOverlap(bounds, area)),
});

export const touchesNode = ({ source, target }: SceneEdge, nodeId: string | null): boolean =>
  source.id === nodeId || target.id === nodeId;

export function topNodeAt(nodes: readonly CanvasNode[], point: CanvasPoint): CanvasNode | undefined {
  return nodes
    .filter((node) => boxContains(nodeBoxOf(node), point))
    .sort((a, b) => a.z_index - b.z_index)
    .at(-1);
}
