import { createStore } from 'zustand/vanilla';
import type { CanvasPoint } from '../../../contracts/canvas/CanvasDocument';
import { surroundings } from '../../base/surroundings';
import type { NodeDraft } from '../document/createNodeDrafts';
import type { PortSide } from '../geometry/boardGeometry';
import type { EdgeEnds } from '../geometry/edgeGeometry';

export type BoardTool = 'select' | 'pan';
export type RailPanel = 'edit' | 'concat' | 'template' | 'history';

/** A connection that waits for the user to choose the node at its end. */
export interface InsertPoint {
  sourceNodeId: string;
  /** From the source's port, in world units. */
  connection: EdgeEnds;
  /** Of a new node. */
  position: CanvasPoint;
  /** Where the menu opens, relative to the board. */
  screen: CanvasPoint;
  /**
   * Opened by keyboard at this port. The menu also offers the nodes that are there: the keyboard can't drop a
   * connection on them.
   */
  port?: PortSide;
}

/** What the editor shows beyond the document. None of it is saved. */
export interface EditorState {
  tool: BoardTool;
  /** In the order of selection; independent of the document's selected node. */
  multiSelection: readonly string[];
  selectedEdgeId: string | null;
  /** The card that holds the keyboard focus, or is to take it. It stays mounted wherever the view goes. */
  focusedNodeId: string | null;
  /** The card passes the focus on to this port. */
  focusedPort?: PortSide | undefined;
  insertMenu: 'rail' | InsertPoint | null;
  contextMenu: { nodeId: string; screen: CanvasPoint } | null;
  panel: RailPanel | null;
  /** The card open in the full-size editor, with its stored text and its draft at that time. */
  textEdit: { nodeId: string; storedText: string; draft: Pick<NodeDraft, 'text' | 'baseText'> } | null;
  notice: string;
}

export const BRIEF_NOTICE_MS = 2600;

export function createEditorState() {
  const store = createStore<EditorState>(() => ({
    tool: 'select',
    multiSelection: [],
    selectedEdgeId: null,
    focusedNodeId: null,
    insertMenu: null,
    contextMenu: null,
    panel: null,
    textEdit: null,
    notice: '',
  }));
  return {
    ...store,
    /** With a duration, the notice clears itself unless another has replaced it. */
    notify(notice: string, milliseconds?: number) {
      store.setState({ notice });
      if (milliseconds === undefined) return;
      surroundings.after(milliseconds, () => {
        if (store.getState().notice === notice) store.setState({ notice: '' });
      });
    },
  };
}

export type EditorStateStore = ReturnType<typeof createEditorState>;

export const pendingInsertPoint = ({ insertMenu }: EditorState): InsertPoint | null =>
  insertMenu === 'rail' ? null : insertMenu;
