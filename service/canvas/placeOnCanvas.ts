/*
 * Makes nodes and edges from request bodies and puts them on a canvas; the routes, duplication and
 * seeding share it. Both makers finish their checks before they write to the canvas's map, so a
 * refused body leaves the canvas unchanged.
 */
import { fields, text } from '../http/read';
import { Refusal } from '../http/refusals';
import { type Canvas, type CanvasEdge, type CanvasNode, entryOf, type Fields, newId } from './Canvas';

const NODE_TYPES = ['markdown', 'image', 'video'] as const;
const EDGE_TYPES = ['instruction', 'reference', 'derived'];

/**
 * Number.isFinite does not convert, so the string '12' is refused just like null or NaN.
 */
export function finiteNumber(value: unknown): number {
  if (!Number.isFinite(value)) throw new Refusal('badRequest', `${value} is no number`);
  return Number(value);
}

export const readGeometry = (body: Fields) => ({
  position: { x: finiteNumber(body.position_x), y: finiteNumber(body.position_y) },
  size: { width: finiteNumber(body.width), height: finiteNumber(body.height) },
  z_index: finiteNumber(body.z_index),
});

/**
 * One above the highest card: indexes 1 and 4 give 5. The start value of 0 gives an empty canvas
 * 1.
 */
const nextZIndex = ({ nodes }: Canvas): number =>
  [...nodes.values()].reduce((top, { z_index }) => Math.max(top, z_index), 0) + 1;

export function addNode(canvas: Canvas, body: Fields, now: string): CanvasNode {
  // Finding the value in the list, instead of only testing it, narrows an unknown to the node's
  // type.
  const type = NODE_TYPES.find((known) => known === body.node_type);
  if (!type) throw new Refusal('badRequest', `node_type ${body.node_type}`);
  // Only a missing or null z_index takes the next free one; a given 0 is kept.
  const node: CanvasNode = {
    id: newId('node'),
    type,
    title: text(body.title),
    ...readGeometry({ ...body, z_index: body.z_index ?? nextZIndex(canvas) }),
    status: 'idle',
    current_version: 0,
    current_payload: null,
    editor_state: fields(body.editor_state),
    last_output_payload: null,
    last_run_error: null,
    last_run_failure_context: null,
    active_run: null,
    card_role: 'generated',
    input_slot: null,
    created_at: now,
    updated_at: now,
  };
  canvas.nodes.set(node.id, node);
  return node;
}

export function addEdge(canvas: Canvas, body: Fields, now: string): CanvasEdge {
  // Both ends must be found on this canvas before the edge exists.
  const edge: CanvasEdge = {
    id: newId('edge'),
    source_node_id: entryOf(canvas.nodes, body.source_node_id).id,
    target_node_id: entryOf(canvas.nodes, body.target_node_id).id,
    source_handle: null,
    target_handle: null,
    edge_type: text(body.edge_type),
    label: null,
    created_at: now,
  };
  // Refuses unknown types and loops from a node to itself; a second edge between the same two
  // nodes is allowed.
  if (!EDGE_TYPES.includes(edge.edge_type) || edge.source_node_id === edge.target_node_id)
    throw new Refusal('badRequest', 'edge type, or an edge to its own source');
  canvas.edges.set(edge.id, edge);
  return edge;
}
