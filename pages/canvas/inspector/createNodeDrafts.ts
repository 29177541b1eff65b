import { createStore } from 'zustand/vanilla';
import type { CanvasEditorState } from '../../../contracts/canvas/CanvasDocument';
import type { ComposerImageRef } from '../../forms/composer/ComposerImageRef';

/** What the user has entered for a node. It is sent only by a generation, and ends with the editor. */
export interface NodeDraft {
  prompt?: string;
  settings?: CanvasEditorState;
  images?: readonly ComposerImageRef[];
}

export function createNodeDrafts() {
  const store = createStore<Readonly<Record<string, NodeDraft>>>(() => ({}));
  return {
    getState: store.getState,
    subscribe: store.subscribe,
    update: (nodeId: string, changes: NodeDraft): void =>
      store.setState((drafts) => ({ [nodeId]: { ...drafts[nodeId], ...changes } })),
  };
}

export type NodeDrafts = ReturnType<typeof createNodeDrafts>;
