import { nodeText } from '../document/canvasNodes';
import type { NodeDrafts } from '../document/createNodeDrafts';
import type { CanvasDocumentStore } from '../store/createCanvasDocument';
import type { EditorStateStore } from './editorState';

interface TextSaverContext {
  document: CanvasDocumentStore;
  drafts: NodeDrafts;
  state: EditorStateStore;
}

/** Saves the texts that are typed into cards. A text stays a draft until the service has stored it. */
export function createTextSaver({ document, drafts, state }: TextSaverContext) {
  /** By node id: the latest text that was sent and is not answered yet. */
  const sent = new Map<string, string>();

  const storedText = (nodeId: string): string | undefined => {
    const node = document.findNode(nodeId);
    return node && nodeText(node);
  };

  /** True when the node has the text, or is about to have it. */
  async function save(nodeId: string, text: string): Promise<boolean> {
    const stored = storedText(nodeId);
    if (stored === undefined) return false;
    if (text === sent.get(nodeId)) return true;
    if (sent.has(nodeId) || text !== stored) {
      sent.set(nodeId, text);
      const isSaved = await document.writeNodePayload(nodeId, { markdown: text, text }, 'edit');
      if (sent.get(nodeId) === text) sent.delete(nodeId);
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

  /** Saves what an outage or the end of the client has left, unless the card was changed elsewhere since. */
  function saveLeftDrafts(): void {
    const { focusedNodeId, textEdit } = state.getState();
    for (const [nodeId, { baseText }] of Object.entries(drafts.getState()))
      if (baseText === storedText(nodeId) && ![focusedNodeId, textEdit?.nodeId].includes(nodeId))
        void saveDraft(nodeId);
  }
  let isFirstLoad = true;
  document.subscribe(({ loading, error, nodes }, before) => {
    if (!before.loading || loading || error) return;
    // What was deleted before this page began can't be restored.
    if (isFirstLoad) drafts.keepOnly(nodes.map(({ id }) => id));
    isFirstLoad = false;
    saveLeftDrafts();
  });

  return {
    save,
    saveDraft,
    type(nodeId: string, text: string): void {
      const baseText = drafts.getState()[nodeId]?.baseText ?? storedText(nodeId);
      drafts.update(nodeId, { text, baseText });
    },
  };
}
