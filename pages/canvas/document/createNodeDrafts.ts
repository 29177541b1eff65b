import { createStore } from 'zustand/vanilla';
import type { CanvasEditorState } from '../../../contracts/canvas/CanvasDocument';
import { asPlainObject, isSameJson } from '../../../contracts/values/records';
import { currentAccountScope, scopedStorageKey } from '../../base/accountScope';
import { readStoredJson } from '../../base/readStoredJson';
import { storageKeys } from '../../base/storageKeys';
import { surroundings } from '../../base/surroundings';
import { writeIfRoom } from '../../base/writeIfRoom';
import type { ComposerImageRef } from '../../forms/composer/ComposerImageRef';

/** What the user has entered for a node and the service has not stored yet. A field without a value is no change. */
export interface NodeDraft {
  title?: string;
  /** Typed into a text card. */
  text?: string;
  /** The card's stored text when typing began. */
  baseText?: string;
  /** The instruction of the next generation. */
  prompt?: string;
  /** Only the settings that were changed. Null stands for a setting that was removed. */
  settings?: Readonly<Record<string, unknown>>;
  /** Files can't be stored: they end with the page. */
  images?: readonly ComposerImageRef[];
}

type Drafts = Readonly<Record<string, NodeDraft>>;

const prefixOf = (canvasId: string): string => `orvx.canvas.draft.v1:${canvasId}:`;

/** The drafts of one canvas and account. They are in page storage until they are settled. */
export function createNodeDrafts(canvasId: string) {
  const scope = currentAccountScope();
  const keyOf = (nodeId: string) => scopedStorageKey(prefixOf(canvasId) + nodeId, scope);

  function readStored(): Drafts {
    const [beginning, ending] = keyOf('\n').split('\n') as [string, string];
    const keys = storageKeys(beginning).filter((key) => key.endsWith(ending));
    return Object.fromEntries(
      keys.map((key) => [key.slice(beginning.length, -ending.length), asPlainObject(readStoredJson(key))]),
    );
  }
  const store = createStore<Drafts>(readStored);

  function replace(nodeId: string, changed: NodeDraft): void {
    const fields = Object.entries(changed).filter(([, value]) => value !== undefined);
    const { [nodeId]: _, ...others } = store.getState();
    const draft = Object.fromEntries(fields);
    store.setState(fields.length > 0 ? { ...others, [nodeId]: draft } : others, true);
    const { images, ...stored } = draft;
    if (Object.keys(stored).length > 0) writeIfRoom(keyOf(nodeId), JSON.stringify(stored));
    else surroundings.storage.removeItem(keyOf(nodeId));
  }

  const update = (nodeId: string, changes: NodeDraft): void =>
    replace(nodeId, { ...store.getState()[nodeId], ...changes });

  return {
    getState: store.getState,
    subscribe: store.subscribe,
    update,

    /** Drops what the service has stored. A field that was changed since stays. */
    settle(nodeId: string, saved: NodeDraft): void {
      const draft = store.getState()[nodeId];
      if (!draft) return;
      const remaining = Object.entries(draft).filter(
        ([field, value]) => value !== saved[field as keyof NodeDraft],
      );
      if (remaining.length < Object.keys(draft).length) replace(nodeId, Object.fromEntries(remaining));
    },

    /** Drops the drafts of nodes that are gone for good. */
    keepOnly(nodeIds: readonly string[]): void {
      for (const nodeId of Object.keys(store.getState())) if (!nodeIds.includes(nodeId)) replace(nodeId, {});
    },

    /** For a node that was stored again under another id. */
    move(nodeId: string, newId: string): void {
      const draft = store.getState()[nodeId];
      if (!draft) return;
      replace(newId, draft);
      replace(nodeId, {});
    },
  };
}

export type NodeDrafts = ReturnType<typeof createNodeDrafts>;

/** For a canvas that has been deleted. */
export function forgetNodeDrafts(canvasId: string): void {
  for (const key of storageKeys(prefixOf(canvasId))) surroundings.storage.removeItem(key);
}

/** The settings that differ from the stored ones. */
export function changedSettings(
  stored: CanvasEditorState,
  settings: CanvasEditorState,
): NodeDraft['settings'] {
  const names = Object.keys({ ...stored, ...settings });
  const isChanged = (name: string) => !isSameJson(stored[name] ?? null, settings[name] ?? null);
  return Object.fromEntries(names.filter(isChanged).map((name) => [name, settings[name] ?? null]));
}

export const withSettings = (
  stored: CanvasEditorState,
  changes: NodeDraft['settings'],
): CanvasEditorState => ({
  ...stored,
  ...Object.fromEntries(Object.entries(changes ?? {}).map(([name, value]) => [name, value ?? undefined])),
});
