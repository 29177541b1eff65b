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
  const show = (copy: CanvasNode) => {
    selection.selectNode(copy.id);
    state.setState({ focusedNodeId: copy.id });
    view.reveal(nodeBoxOf(copy));
  };
  const { title: _, ...entered } = drafts.getState()[nodeId] ?? {};
  const isWaiting = beginWait();
  const copy = await document.duplicateNode(nodeId, show);
  if (!copy) return;
  drafts.update(copy.id, entered);
  void texts.saveDraft(copy.id);
  // A double click has selected what is behind the toolbar.
  if (isWaiting()) show(copy);
}
