import { surroundings } from '../../base/surroundings';
import { nodeText } from '../document/canvasNodes';
import type { NodeDrafts } from '../document/createNodeDrafts';
import type { CanvasDocumentStore } from '../store/createCanvasDocument';
import { whenOrdered } from '../store/whenOrdered';
import type { EditorStateStore } from './editorState';

interface TextSaverContext {
  document: CanvasDocumentStore;
  drafts: NodeDrafts;
  state: EditorStateStore;
}

const REPEAT_MS = 15_000;

/** Saves the typed titles and texts of a canvas and its cards. They stay drafts until the service has stored them. */
export function createTextSaver({ document, drafts, state }: TextSaverContext) {
  const { canvasId } = document;
  /** By node id: the latest text that was sent and is not answered yet. */
  const sent = new Map<string, { text: string; isSaved: Promise<boolean> }>();

  const storedText = (nodeId: string): string | undefined => {
    const node = document.findNode(nodeId);
    return node && nodeText(node);
  };

  /** True once the service has the text. */
  async function save(nodeId: string, text: string): Promise<boolean> {
    const stored = storedText(nodeId);
    if (stored === undefined) return false;
    const underWay = sent.get(nodeId);
    if (underWay?.text === text) return underWay.isSaved;
    if (underWay || text !== stored) {
      const write = async () => {
        await whenOrdered(document, nodeId);
        // Another computer may have changed it meanwhile. The text then stays a draft.
        const isUnchanged = [stored, underWay?.text].includes(storedText(nodeId));
        return isUnchanged && document.writeNodePayload(nodeId, { markdown: text, text }, 'edit');
      };
      const latest = { text, isSaved: write() };
      sent.set(nodeId, latest);
      const isSaved = await latest.isSaved;
      if (sent.get(nodeId) === latest) sent.delete(nodeId);
      if (!isSaved) return false;
    }
    const draft = drafts.getState()[nodeId]?.text;
    if (draft === text) drafts.update(nodeId, { text: undefined, baseText: undefined });
    else if (draft !== undefined) drafts.update(nodeId, { baseText: text });
    return true;
  }

  const saveDraft = async (nodeId: string): Promise<boolean> => {
    const text = drafts.getState()[nodeId]?.text;
    return text === undefined || save(nodeId, text);
  };

  async function saveTitle(nodeId: string, title: string): Promise<void> {
    drafts.update(nodeId, { title });
    if (await document.patchNode(nodeId, { title })) drafts.settle(nodeId, { title });
  }

  /** True once the service has the title. Its draft has the id of the canvas. */
  async function saveCanvasTitle(title: string): Promise<boolean> {
    stopRepeating();
    drafts.update(canvasId, { title });
    const outcome = await document.rename(title);
    if (outcome === 'saved') drafts.settle(canvasId, { title });
    // The canvas may need nothing else from the service for long.
    if (outcome === 'unanswered') {
      stopRepeating();
      stopRepeating = surroundings.after(REPEAT_MS, () => void saveLeftCanvasTitle());
    }
    return outcome === 'saved';
  }
  let stopRepeating = () => {};

  async function saveLeftCanvasTitle(): Promise<void> {
    const title = drafts.getState()[canvasId]?.title;
    if (title !== undefined && document.isCurrent()) await saveCanvasTitle(title);
  }

  /** Saves what an outage or the end of the client has left, unless the card was changed elsewhere since. */
  async function saveLeftDrafts(): Promise<void> {
    // A write that fails makes the next one load the canvas first, which must not begin another round.
    if (isSavingLeft) return;
    isSavingLeft = true;
    const nodeIds = Object.keys(drafts.getState()).filter((id) => id !== canvasId);
    const saves = nodeIds.map(async (nodeId) => {
      // An attempt that meets a change made elsewhere loads the canvas before it ends.
      await sent.get(nodeId)?.isSaved;
      const { title, text, baseText } = drafts.getState()[nodeId] ?? {};
      const { focusedNodeId, textEdit } = state.getState();
      const isTyping = [focusedNodeId, textEdit?.nodeId].includes(nodeId);
      // The service has the text already if only its reply was lost.
      const isUnchanged = [baseText, text].includes(storedText(nodeId));
      await Promise.all([
        title !== undefined && saveTitle(nodeId, title),
        isUnchanged && !isTyping && saveDraft(nodeId),
      ]);
    });
    await Promise.all([saveLeftCanvasTitle(), ...saves]);
    isSavingLeft = false;
  }
  let isSavingLeft = false;
  let isFirstLoad = true;
  document.subscribe(({ loading, error, nodes }, before) => {
    if (!before.loading || loading || error) return;
    // What was deleted before this page began can't be restored.
    if (isFirstLoad) drafts.keepOnly([canvasId, ...nodes.map(({ id }) => id)]);
    isFirstLoad = false;
    void saveLeftDrafts();
  });

  return {
    save,
    saveDraft,
    saveTitle,
    saveCanvasTitle,
    type(nodeId: string, text: string): void {
      const baseText = drafts.getState()[nodeId]?.baseText ?? storedText(nodeId);
      drafts.update(nodeId, { text, baseText });
    },
  };
}
