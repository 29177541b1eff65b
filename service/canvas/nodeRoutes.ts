import type { Route, SignedInCall } from '../http/Call';
import { fields, isRecord, text } from '../http/read';
import { Refusal } from '../http/refusals';
import { checkReferences } from '../state/checkReferences';
import { type Canvas, type CanvasEdge, type CanvasNode, entryOf, type Fields, newId } from './Canvas';
import { canvasRoute, changeRoute } from './canvasRoute';

const NODE_TYPES = ['markdown', 'image', 'video'] as const;
const EDGE_TYPES = ['instruction', 'reference', 'derived'];

export function finiteNumber(value: unknown): number {
  if (!Number.isFinite(value)) throw new Refusal('badRequest', `${value} is no number`);
  return Number(value);
}

export const readGeometry = (body: Fields) => ({
  position: { x: finiteNumber(body.position_x), y: finiteNumber(body.position_y) },
  size: { width: finiteNumber(body.width), height: finiteNumber(body.height) },
  z_index: finiteNumber(body.z_index),
});

const nextZIndex = ({ nodes }: Canvas): number =>
  [...nodes.values()].reduce((top, { z_index }) => Math.max(top, z_index), 0) + 1;

export function addNode(canvas: Canvas, body: Fields, now: string): CanvasNode {
  const type = NODE_TYPES.find((known) => known === body.node_type);
  if (!type) throw new Refusal('badRequest', `node_type ${body.node_type}`);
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
  if (!EDGE_TYPES.includes(edge.edge_type) || edge.source_node_id === edge.target_node_id)
    throw new Refusal('badRequest', 'edge type, or an edge to its own source');
  canvas.edges.set(edge.id, edge);
  return edge;
}

function duplicateNode(canvas: Canvas, { body, state }: SignedInCall): CanvasNode {
  const source = structuredClone(entryOf(canvas.nodes, body.source_node_id));
  const { type, title, size, editor_state, current_payload, last_output_payload, current_version } = source;
  const request = { ...body, ...size, node_type: type, title: `${title} 副本`, editor_state };
  const copy = addNode(canvas, request, state.clock.stamp());
  return Object.assign(copy, { current_payload, last_output_payload, current_version });
}

function patchNode(canvas: Canvas, { body, params, state, account }: SignedInCall): CanvasNode {
  const node = entryOf(canvas.nodes, params.nodeId);
  if (isRecord(body.current_payload)) {
    if (node.type !== 'markdown') checkReferences(state, account, body.current_payload);
    node.current_payload = body.current_payload;
    if (body.commit_reason !== 'video_metadata') node.current_version += 1;
    if (node.status === 'failed') Object.assign(node, { status: 'idle', last_run_error: null });
  }
  if (typeof body.title === 'string') node.title = body.title;
  if (isRecord(body.editor_state)) node.editor_state = body.editor_state;
  node.updated_at = state.clock.stamp();
  return node;
}

function deleteNode(canvas: Canvas, { params }: SignedInCall) {
  const { id } = entryOf(canvas.nodes, params.nodeId);
  canvas.nodes.delete(id);
  for (const edge of canvas.edges.values())
    if (edge.source_node_id === id || edge.target_node_id === id) canvas.edges.delete(edge.id);
  for (const group of canvas.groups.values()) {
    group.node_ids = group.node_ids.filter((member) => member !== id);
    if (group.node_ids.length === 0) canvas.groups.delete(group.id);
  }
  if (canvas.selectedNodeId === id) canvas.selectedNodeId = null;
  if (canvas.coverNodeId === id) canvas.coverNodeId = null;
  return { success: true };
}

export const nodeRoutes: Route[] = [
  changeRoute('POST', '/nodes', (canvas, { body, state }) => addNode(canvas, body, state.clock.stamp())),
  changeRoute('POST', '/nodes/duplicate', duplicateNode),
  canvasRoute('GET', '/nodes/:nodeId', (canvas, { params }) => entryOf(canvas.nodes, params.nodeId)),
  changeRoute('PATCH', '/nodes/:nodeId', patchNode),
  changeRoute('DELETE', '/nodes/:nodeId', deleteNode),
  changeRoute('POST', '/edges', (canvas, { body, state }) => addEdge(canvas, body, state.clock.stamp())),
  changeRoute('DELETE', '/edges/:edgeId', ({ edges }, { params }) => ({
    success: edges.delete(entryOf(edges, params.edgeId).id),
  })),
];
