import type { CanvasNode } from '../../../contracts/canvas/CanvasDocument';
import { isNodeBusy, nodeMediaUrl } from '../document/canvasNodes';
import { keyframeSetOf } from '../document/keyframeSets';
import { isTerminalRun } from '../runs/runStatus';
import type { CanvasDocumentStore } from './createCanvasDocument';

/**
 * A card that is deleted while it generates stays paid for, and its run is followed to the end. The result goes into
 * the card once undo has restored it, unless it shows something else by then, or at once into another card of its set.
 */
export function createLateResults(document: CanvasDocumentStore) {
  /** By run id: the card as it was deleted, and the id under which it was restored. */
  const awaited = new Map<string, { deleted: CanvasNode; restoredId: string | null }>();

  function receiverOf(deleted: CanvasNode, restoredId: string | null): CanvasNode | undefined {
    if (restoredId) return document.findNode(restoredId);
    const set = keyframeSetOf([...document.getState().nodes, deleted], deleted);
    return set.find(({ node }) => node !== deleted)?.node;
  }

  function deliver(): void {
    for (const run of Object.values(document.getState().runs)) {
      const card = awaited.get(run.run_id);
      if (!card || !isTerminalRun(run)) continue;
      const { deleted, restoredId } = card;
      const node = receiverOf(deleted, restoredId);
      // The other cards of a set show as running until the canvas has loaded again.
      if (!node || (isNodeBusy(node) && !node.active_run)) continue;
      awaited.delete(run.run_id);
      const result = run.status === 'succeeded' ? run.result : null;
      if (node.active_run || (restoredId && nodeMediaUrl(node) !== nodeMediaUrl(deleted))) continue;
      if (result && nodeMediaUrl({ ...node, current_payload: result }))
        void document.writeNodePayload(node.id, result);
    }
  }
  document.subscribe(({ runs, nodes }, before) => {
    if (awaited.size > 0 && (runs !== before.runs || nodes !== before.nodes)) deliver();
  });

  return {
    /** Call with null when the card is deleted, and with its new id when it is restored. */
    expect(deleted: CanvasNode, restoredId: string | null): void {
      if (!deleted.active_run) return;
      awaited.set(deleted.active_run, { deleted, restoredId });
      deliver();
    },
  };
}
