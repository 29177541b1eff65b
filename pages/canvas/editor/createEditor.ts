import { createBoardView } from '../board/createBoardView';
import { createGestures } from '../board/createGestures';
import type { CanvasDocumentStore } from '../document/createCanvasDocument';
import { createCanvasGroups } from '../groups/createCanvasGroups';
import { createArrangement } from '../layout/createArrangement';
import { createMediaFit } from '../layout/createMediaFit';
import { createNodeMedia } from '../media/createNodeMedia';
import { createDerivation } from '../video/createDerivation';
import { fillKeyframeCards } from '../video/fillKeyframeCards';
import { createConcatControllers } from '../video/VideoConcat';
import { createHistory } from './createHistory';
import { createSelection } from './createSelection';
import { createEditorState } from './editorState';

/**
 * The stores of one open canvas. They live as long as the document store, which is replaced when the client, the
 * canvas or the account changes; its `isCurrent` guards every step that resumes after a wait.
 */
export function createEditor(document: CanvasDocumentStore, outputDir: () => string) {
  const state = createEditorState();
  const { notify } = state;
  const selection = createSelection(document, state);
  const mediaFit = createMediaFit(document);
  const groups = createCanvasGroups(document);
  const history = createHistory(document, mediaFit, groups);
  const view = createBoardView(document);
  fillKeyframeCards(document, notify);
  return {
    document,
    state,
    notify,
    selection,
    history,
    view,
    mediaFit,
    /** By node id: typed texts that the service has not accepted. They outlive a card that leaves the view. */
    unsavedTexts: new Map<string, string>(),
    gestures: createGestures({ document, state, selection, history, view, mediaFit }),
    groups,
    arrangement: createArrangement({ document, history, notify, fitView: view.fitView }),
    media: createNodeMedia({ document, notify, reveal: view.reveal, outputDir }),
    deriveVideoNodes: createDerivation({ document, recordHistory: history.recordHistory, notify }),
    concats: createConcatControllers(document),
  };
}

export type Editor = ReturnType<typeof createEditor>;
