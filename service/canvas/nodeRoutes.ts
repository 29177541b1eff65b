/*
 * Serves the edits of single nodes and edges on a canvas: create, duplicate, read, patch and
 * delete. Each handler gets the canvas from its route wrapper, finds its entry with entryOf and
 * changes the canvas's maps in place. The read goes through canvasRoute and the edits through
 * changeRoute.
 */
import type { Route, SignedInCall } from '../http/Call';
import { isRecord } from '../http/read';
import { checkReferences } from '../state/checkReferences';
import { type Canvas, type CanvasNode, entryOf } from './Canvas';
import { canvasRoute, changeRoute } from './canvasRoute';
import { addEdge, addNode } from './placeOnCanvas';

/**
 * The copy goes through addNode, so it gets its own id, an idle status and no active run; content
 * and version are then laid over it.
 */
function duplicateNode(canvas: Canvas, { body, state }: SignedInCall): CanvasNode {
  // A deep clone, so that later edits of one node's nested state do not show in the other.
  const source = structuredClone(entryOf(canvas.nodes, body.source_node_id));
  const { type, title, size, editor_state, current_payload, last_output_payload, current_version } = source;
  // The source's size, type and title win over the body, while position and an optional z_index
  // still come from the request.
  const request = { ...body, ...size, node_type: type, title: `${title} 副本`, editor_state };
  const copy = addNode(canvas, request, state.clock.stamp());
  return Object.assign(copy, { current_payload, last_output_payload, current_version });
}

function patchNode(canvas: Canvas, { body, params, state, account }: SignedInCall): CanvasNode {
  const node = entryOf(canvas.nodes, params.nodeId);
  if (isRecord(body.current_payload)) {
    // Checked before the payload is stored, so a throw leaves the node as it was.
    if (node.type !== 'markdown') checkReferences(state, account, body.current_payload);
    node.current_payload = body.current_payload;
    // A commit of video metadata keeps the version: version 3 stays 3, where another payload makes
    // it 4.
    if (body.commit_reason !== 'video_metadata') node.current_version += 1;
    // New content clears an earlier failure, but a running node keeps its status.
    if (node.status === 'failed') Object.assign(node, { status: 'idle', last_run_error: null });
  }
  if (typeof body.title === 'string') node.title = body.title;
  if (isRecord(body.editor_state)) node.editor_state = body.editor_state;
  node.updated_at = state.clock.stamp();
  return node;
}

/**
 * Takes the node out and then whatever refers to it: its edges in both directions, group
 * memberships, selection and cover.
 */
function deleteNode(canvas: Canvas, { params }: SignedInCall) {
  const { id } = entryOf(canvas.nodes, params.nodeId);
  canvas.nodes.delete(id);
  for (const edge of canvas.edges.values())
    if (edge.source_node_id === id || edge.target_node_id === id) canvas.edges.delete(edge.id);
  for (const group of canvas.groups.values()) {
    group.node_ids = group.node_ids.filter((member) => member !== id);
    // A group that loses its last member goes too.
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
