import type { CanvasNode, CanvasNodePayload } from '../../../contracts/canvas/CanvasDocument';
import type { CanvasReplica } from './CanvasReplica';
import { isPlaceholderId } from './canvasProtocol';
import { saveNodeChanges } from './createCanvasEdits';

// A card that is deleted while it generates stays paid for. The card that takes its place names the run in its editor
// state until it has the result.

export const isAwaiting = ({ editor_state: state }: CanvasNode, runId: string): boolean =>
  state.canvas_awaited_run === runId;

/** A card that awaits the run of another one counts as running. */
export function withAwaitedRuns(nodes: readonly CanvasNode[]): readonly CanvasNode[] {
  const isIdle = ({ id, active_run, editor_state: state }: CanvasNode) =>
    Boolean(state.canvas_awaited_run) && !active_run && !isPlaceholderId(id);
  if (!nodes.some(isIdle)) return nodes;
  return nodes.map((node) =>
    isIdle(node)
      ? { ...node, status: 'running', active_run: node.editor_state.canvas_awaited_run ?? null }
      : node,
  );
}

/** Ends the wait for the run in a turn of the queue, with its result if there is one. Throws when it can't be stored. */
export async function deliverRun(
  replica: CanvasReplica,
  runId: string,
  result: CanvasNodePayload | null = null,
): Promise<void> {
  const waiting = () => replica.getState().nodes.filter((node) => isAwaiting(node, runId));
  if (waiting().length === 0) return;
  await replica.enqueue(async () => {
    for (const { id, editor_state } of waiting())
      await saveNodeChanges(replica, id, {
        editor_state: { ...editor_state, canvas_awaited_run: undefined },
        ...(result && { current_payload: result, commit_reason: 'manual_edit' }),
      });
  });
}
