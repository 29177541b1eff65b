import type { CanvasNode } from '../../../contracts/canvas/CanvasDocument';
import { beginWait } from '../../base/pressSeries';
import type { Editor } from '../editor/createEditor';
import { nodeBoxOf } from '../geometry/boardGeometry';

/**
 * Copies a node with what was entered for it and isn't sent yet. The copy is selected at once, since the next command
 * is meant for it.
 */
export async function duplicateNode(editor: Editor, nodeId: string): Promise<void> {
  const { document, drafts, selection, state, texts, view } = editor;
  const show = (node: CanvasNode) => {
    selection.selectNode(node.id);
    state.setState({ focusedNodeId: node.id });
    view.reveal(nodeBoxOf(node));
  };
  const { title: _, ...entered } = drafts.getState()[nodeId] ?? {};
  const isWaiting = beginWait();
  let placeholderId = '';
  const copy = await document.duplicateNode(nodeId, (placeholder) => {
    placeholderId = placeholder.id;
    // It can be copied itself before the service has stored it.
    drafts.update(placeholderId, entered);
    show(placeholder);
  });
  if (copy) {
    drafts.update(copy.id, entered);
    void texts.saveDraft(copy.id);
  }
  drafts.settle(placeholderId, entered);
  // The copy has another id now, and a refused one is gone.
  const shown = copy ?? document.findNode(document.resolveId(nodeId));
  if (shown && isWaiting()) show(shown);
}
