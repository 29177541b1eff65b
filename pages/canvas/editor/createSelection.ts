import type { CanvasDocumentStore } from '../store/createCanvasDocument';
import type { EditorStateStore } from './editorState';

/** Keeps the selected node, the multi-selection and the selected edge consistent with each other. */
export function createSelection(document: CanvasDocumentStore, state: EditorStateStore) {
  const select = (nodeId: string | null, multiSelection: readonly string[] = []) => {
    state.setState({ multiSelection, selectedEdgeId: null, contextMenu: null });
    if (document.getState().selectedId !== nodeId) document.select(nodeId);
  };
  const selectMany = (nodeIds: readonly string[]) =>
    select(nodeIds.length === 1 ? (nodeIds[0] ?? null) : null, nodeIds);

  return {
    clear: () => select(null),
    selectNode: (nodeId: string) => select(nodeId),
    selectMany,
    /** A card that a plain click has selected belongs to the selection that this extends. */
    toggleNode(nodeId: string) {
      const { multiSelection } = state.getState();
      const { selectedId } = document.getState();
      const ids = multiSelection.length === 0 && selectedId ? [selectedId] : multiSelection;
      selectMany(ids.includes(nodeId) ? ids.filter((id) => id !== nodeId) : [...ids, nodeId]);
    },
    selectEdge(selectedEdgeId: string) {
      select(null);
      state.setState({ selectedEdgeId });
    },
    /** The multi-selected nodes that still exist, in the order of the canvas. */
    multiSelectedNodes() {
      const ids = new Set(state.getState().multiSelection);
      return document.getState().nodes.filter(({ id }) => ids.has(id));
    },
  };
}

export type Selection = ReturnType<typeof createSelection>;
