/*
 * Brings nodes up to date with tasks that have ended, at the moment a canvas is read or changed
 * rather than when a task ends. Success fills the node and may add further cards with edges below
 * it, while failure and cancellation leave its content alone.
 */
import { fields } from '../http/read';
import type { ServiceState } from '../state/ServiceState';
import { isOpen } from '../state/Task';
import type { Canvas, CanvasNode, CanvasRun, Fields } from './Canvas';
import { addEdge, addNode } from './placeOnCanvas';

export const RUN_FAILED_MESSAGE = '生成失败，已退还点数';

/**
 * An open task is reported first, so a cancelled run shows as cancelled only after its task has
 * closed.
 */
export function runStatus({ task, isCancelled }: CanvasRun) {
  if (isOpen(task)) return task.status === 'submitted' ? 'pending' : 'running';
  if (isCancelled) return 'cancelled';
  return task.status === 'completed' ? 'succeeded' : 'failed';
}

/** Writes the outcome of each ended run to its node. The revision stays. */
export function commitEndedRuns(canvas: Canvas, { clock }: ServiceState): void {
  for (const run of canvas.runs.values()) {
    const node = canvas.nodes.get(run.nodeId);
    // Skips runs whose node is gone or now names another run, as well as those still open.
    if (node?.active_run !== run.id || isOpen(run.task)) continue;
    const status = runStatus(run);
    // Clearing this makes a second call skip the run, so versions and cards are not added twice.
    node.active_run = null;
    // A cancelled run leaves the node idle and without an error.
    node.status = status === 'succeeded' || status === 'failed' ? status : 'idle';
    node.last_run_error = status === 'failed' ? RUN_FAILED_MESSAGE : null;
    node.updated_at = clock.stamp();
    if (status !== 'succeeded') continue;
    node.current_version += 1;
    node.current_payload = run.result;
    node.last_output_payload = run.result;
    if (run.result.media_type === 'audio') node.editor_state = { ...node.editor_state, media_type: 'audio' };
    addFurtherCards(canvas, node, run.furtherResults, clock.stamp());
  }
}

/**
 * Stacks the cards at steps of 248 below the first node: from y 100 they land at 348 and 596,
 * titled with numbers 2 and 3, since the node itself is the first.
 */
function addFurtherCards(canvas: Canvas, first: CanvasNode, payloads: Fields[], now: string): void {
  const { source_node_id } = fields(first.editor_state.canvas_derivative_spec);
  for (const [index, payload] of payloads.entries()) {
    const place = {
      ...first.size,
      position_x: first.position.x,
      position_y: first.position.y + 248 * (index + 1),
    };
    const card = addNode(canvas, { ...place, node_type: first.type, title: `镜头 ${index + 2}` }, now);
    Object.assign(card, { current_payload: payload, current_version: 1 });
    // The source may have been deleted while the run was going. The card is then kept without an
    // edge.
    if (!canvas.nodes.has(String(source_node_id))) continue;
    addEdge(canvas, { source_node_id, target_node_id: card.id, edge_type: 'derived' }, now);
  }
}
