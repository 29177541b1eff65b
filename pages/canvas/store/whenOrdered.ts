import type { CanvasDocumentStore } from './createCanvasDocument';

/**
 * Waits before the content of a node changes: orders that are being prepared are made with the linked texts and pictures
 * that their presses saw. Later ones aren't waited for, since they wait for the change.
 */
export function whenOrdered(document: CanvasDocumentStore, nodeId: string): Promise<void> {
  const { edges, submittingNodeIds } = document.getState();
  const targetIds = edges.filter((edge) => edge.source_node_id === nodeId).map((edge) => edge.target_node_id);
  let orders = submittingNodeIds.filter((id) => targetIds.includes(id));
  return new Promise((done) => {
    const check = () => {
      orders = orders.filter((id) => document.getState().submittingNodeIds.includes(id));
      if (orders.length > 0) return;
      stop();
      done();
    };
    const stop = document.subscribe(check);
    check();
  });
}
