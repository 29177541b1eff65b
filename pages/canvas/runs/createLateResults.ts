import type { CanvasNode } from '../../../contracts/canvas/CanvasDocument';
import { isNodeBusy, nodeMediaUrl } from '../document/canvasNodes';
import type { CanvasDocumentStore } from '../document/createCanvasDocument';
import { isTerminalRun } from './runStatus';

/**
 * A card that is deleted while it generates stays paid for, and its run is followed to the end. When undo has restored
 * the card, the result goes into it, unless it shows something else by then.
 */
export function createLateResults(document: CanvasDocumentStore) {
  /** By run id: the card as it was deleted, and the id under which it was restored. */
  const awaited = new Map<string, { deleted: CanvasNode; restoredId: string }>();

  function deliver(): void {
    for (const run of Object.values(document.getState().runs)) {
      const card = awaited.get(run.run_id);
      if (!card || !isTerminalRun(run)) continue;
      awaited.delete(run.run_id);
      const { deleted, restoredId } = card;
      const node = document.findNode(restoredId);
      const result = run.status === 'succeeded' ? run.result : null;
      if (!node || isNodeBusy(node) || nodeMediaUrl(node) !== nodeMediaUrl(deleted)) continue;
      if (result && nodeMediaUrl({ ...node, current_payload: result }))
        void document.writeNodePayload(restoredId, result);
    }
  }
  document.subscribe(({ runs }, before) => {
    if (runs !== before.runs) deliver();
  });

  return {
    expect(deleted: CanvasNode, restoredId: string): void {
      if (!deleted.active_run) return;
      awaited.set(deleted.active_run, { deleted, restoredId });
      deliver();
    },
  };
}
