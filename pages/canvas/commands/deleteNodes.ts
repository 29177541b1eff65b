import type { CanvasNode } from '../../../contracts/canvas/CanvasDocument';
import { beginWait } from '../../base/pressSeries';
import type { Editor } from '../editor/createEditor';

const NOTICE_MS = 8_000;

/** Answers false when the service has kept one of the nodes. */
export async function deleteNodes(editor: Editor, ids: readonly string[]): Promise<boolean> {
  const { document, history, notify, state } = editor;
  const first = document.findNode(ids[0] ?? null);
  const usesKeyboard = globalThis.document.activeElement?.matches(':focus-visible') === true;
  const isWaiting = beginWait();
  const isDeleted = await history.deleteNodes(ids);
  if (!isDeleted || !document.isCurrent()) return isDeleted;
  notify('已删除，Ctrl+Z 撤销', NOTICE_MS);
  // Otherwise the next Tab would start at the top of the window.
  if (first && usesKeyboard && isWaiting())
    state.setState({ focusedNodeId: nearestNode(first, document.getState().nodes)?.id ?? null });
  return true;
}

function nearestNode({ position }: CanvasNode, nodes: readonly CanvasNode[]): CanvasNode | undefined {
  const distance = (node: CanvasNode) =>
    Math.hypot(node.position.x - position.x, node.position.y - position.y);
  return [...nodes].sort((a, b) => distance(a) - distance(b))[0];
}
