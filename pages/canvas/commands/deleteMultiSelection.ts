import { UserRefusal } from '../../../contracts/errors/customerMessage';
import type { Editor } from '../editor/createEditor';
import { deleteNodes } from './deleteNodes';

/** Stops at the first node that the service keeps; it and the remaining ones stay selected. */
export async function deleteMultiSelection(editor: Editor) {
  const { document, selection, groups, state } = editor;
  const { multiSelection } = state.getState();
  const isDeleted = await deleteNodes(
    editor,
    selection.multiSelectedNodes().map(({ id }) => id),
  );
  if (!document.isCurrent()) return;
  if (!isDeleted) throw new UserRefusal('部分节点未能删除，请重试');
  // The user may have selected another card meanwhile.
  if (state.getState().multiSelection === multiSelection) selection.clear();
  await groups.refresh();
}
