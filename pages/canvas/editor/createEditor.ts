import type { CanvasNode } from '../../../contracts/canvas/CanvasDocument';
import { createNodeDrafts } from '../document/createNodeDrafts';
import { boxContains, boxesOverlap, centerOf, nodeBoxOf } from '../geometry/boardGeometry';
import { createArrangement } from '../store/createArrangement';
import type { CanvasDocumentStore } from '../store/createCanvasDocument';
import { createCanvasGroups } from '../store/createCanvasGroups';
import { createMediaFit } from '../store/createMediaFit';
import { createNodeMedia } from '../store/createNodeMedia';
import { createDerivation } from '../video/createDerivation';
import { fillKeyframeCards } from '../video/fillKeyframeCards';
import { createConcats } from '../video/VideoConcat';
import { createBoardView } from './createBoardView';
import { createGestures } from './createGestures';
import { createHistory } from './createHistory';
import { createSelection } from './createSelection';
import { createTextSaver } from './createTextSaver';
import { createEditorState } from './editorState';

/** The stores of one canvas. The document's `isCurrent` guards every step that resumes after a wait. */
export function createEditor(document: CanvasDocumentStore, outputDir: () => string) {
  const state = createEditorState();
  const { notify } = state;
  const selection = createSelection(document, state);
  const mediaFit = createMediaFit(document);
  const groups = createCanvasGroups(document);
  const drafts = createNodeDrafts(document.canvasId);
  const history = createHistory({ document, mediaFit, groups, drafts });
  const view = createBoardView(document);
  const gestures = createGestures({ document, state, selection, history, view, mediaFit });
  const { recordHistory } = history;
  const arrangement = createArrangement({ document, recordHistory, notify, fitView: view.fitView });
  const media = createNodeMedia({ document, notify, reveal: view.reveal, outputDir });
  const { isAtWork } = media;
  /** Delete and Enter are no longer for a source that the view leaves behind. It keeps its tools while it is in sight. */
  function revealDerived(derived: CanvasNode, source: CanvasNode) {
    view.reveal(nodeBoxOf(derived));
    const [box, area] = [nodeBoxOf(source), view.visibleArea()];
    if (boxContains(area, centerOf(box)) || document.getState().selectedId !== source.id) return;
    if (!boxesOverlap(box, area)) selection.clear();
    state.setState({ focusedNodeId: derived.id });
  }
  fillKeyframeCards(document, notify);
  return {
    open(): void {
      view.open();
      void document.open();
      void groups.refresh();
    },
    /** What has begun goes on. Its notices are shown when the canvas is opened again. */
    close(): void {
      gestures.cancel();
      arrangement.keepArrange();
      document.close();
      document.clearNotice();
      state.setState(state.getInitialState());
    },
    document,
    state,
    notify,
    selection,
    history,
    view,
    mediaFit,
    drafts,
    texts: createTextSaver({ document, drafts, state }),
    gestures,
    groups,
    arrangement,
    media,
    deriveVideoNodes: createDerivation({ document, isAtWork, recordHistory, notify, reveal: revealDerived }),
    concats: createConcats(document, isAtWork),
  };
}

export type Editor = ReturnType<typeof createEditor>;
