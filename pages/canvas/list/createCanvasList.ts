import { createStore } from 'zustand/vanilla';
import type { CanvasListItem } from '../../../contracts/canvas/CanvasDocument';
import type { ApiClient } from '../../api/ApiClient';
import { wait } from '../../base/wait';
import { canvasErrorMessage } from '../document/canvasProtocol';
import { canvasQueue } from '../document/canvasQueue';
import { forgetNodeDrafts } from '../document/createNodeDrafts';

export const UNTITLED_CANVAS = '未命名画布';
export const CREATE_KEY = 'create';

const LIST_LIMIT = 50;
/** For accounts with more. The service lists the newest, and has no further pages. */
const LONG_LIST_LIMIT = 200;
const LONGEST_WAIT_FOR_EDITS_MS = 3_000;

export interface NamedCanvas {
  id: string;
  title: string;
}

export interface CanvasListState {
  items: readonly CanvasListItem[];
  /** How many the service was asked for, if it has listed as many, since there may be older ones; else 0. */
  cutAt: number;
  loading: boolean;
  loadFailed: boolean;
  error: string;
  /** `CREATE_KEY`, or the id of the canvas that is being deleted or duplicated. */
  busyKey: string;
  openCanvas: NamedCanvas | null;
  /** The canvas that the user is asked about before it is deleted. */
  pendingDelete: NamedCanvas | null;
}

export function createCanvasList(apiClient: ApiClient) {
  const store = createStore<CanvasListState>(() => ({
    items: [],
    cutAt: 0,
    loading: true,
    loadFailed: false,
    error: '',
    busyKey: '',
    openCanvas: null,
    pendingDelete: null,
  }));
  const { setState } = store;
  let latestLoad = 0;
  let lastOpenedId = '';
  const deletedIds = new Set<string>();

  async function list(limit: number): Promise<CanvasListItem[]> {
    const reply = await apiClient.listCanvases(limit);
    return Array.isArray(reply?.items) ? reply.items : [];
  }

  /** False when it failed. */
  async function load(): Promise<boolean> {
    latestLoad += 1;
    const turn = latestLoad;
    // An error stays until the answer: while loads are repeated, it would be read out each time.
    setState({ loading: true });
    let outcome: Partial<CanvasListState>;
    try {
      // The editor that has just closed may still be saving its title or its last card.
      if (lastOpenedId)
        await Promise.race([canvasQueue(lastOpenedId)(async () => {}), wait(LONGEST_WAIT_FOR_EDITS_MS)]);
      const newest = await list(LIST_LIMIT);
      const all = newest.length < LIST_LIMIT ? [] : await list(LONG_LIST_LIMIT).catch(() => []);
      const items = all.length > newest.length ? all : newest;
      const limit = all.length > 0 ? LONG_LIST_LIMIT : LIST_LIMIT;
      outcome = {
        // The reply may be older than a deletion.
        items: items.filter(({ id }) => !deletedIds.has(id)),
        cutAt: items.length < limit ? 0 : limit,
        loadFailed: false,
        error: '',
      };
    } catch (error) {
      outcome = { error: canvasErrorMessage(error, '画布列表加载失败'), loadFailed: true };
    }
    if (turn === latestLoad) setState({ ...outcome, loading: false });
    return !outcome.loadFailed;
  }

  async function whileBusy(busyKey: string, fallback: string, step: () => Promise<void>): Promise<void> {
    // The list's own failure stays until the next load.
    setState(({ error, loadFailed }) => ({ busyKey, error: loadFailed ? error : '' }));
    try {
      await step();
    } catch (error) {
      setState({ error: canvasErrorMessage(error, fallback) });
    }
    if (store.getState().busyKey === busyKey) setState({ busyKey: '' });
  }

  function open({ id, title }: NamedCanvas): void {
    lastOpenedId = id;
    setState({ openCanvas: { id, title } });
  }

  const close = () => setState({ openCanvas: null, loading: true });

  return {
    getState: store.getState,
    subscribe: store.subscribe,
    load,
    open,
    close,
    create: () =>
      whileBusy(CREATE_KEY, '新建画布失败', async () => {
        const created = await apiClient.createCanvas({ title: UNTITLED_CANVAS });
        // The user may have opened another one meanwhile.
        if (!store.getState().openCanvas) open(created);
      }),
    duplicate: (id: string) =>
      whileBusy(id, '复制失败', async () => {
        await apiClient.duplicateCanvas(id);
        await load();
      }),
    askToRemove: ({ id, title }: NamedCanvas) => setState({ pendingDelete: { id, title } }),
    keep: () => setState({ pendingDelete: null }),
    async remove(id: string): Promise<void> {
      setState({ pendingDelete: null });
      if (store.getState().openCanvas?.id === id) close();
      await whileBusy(id, '删除失败', async () => {
        try {
          await apiClient.deleteCanvas(id);
        } catch (error) {
          // Another computer may have deleted it, or a request whose reply was lost.
          const remaining = await list(LONG_LIST_LIMIT).catch(() => [{ id }]);
          if (remaining.some((item) => item.id === id)) throw error;
        }
        deletedIds.add(id);
        forgetNodeDrafts(id);
        setState(({ items }) => ({ items: items.filter((item) => item.id !== id) }));
      });
    },
  };
}

export type CanvasListStore = ReturnType<typeof createCanvasList>;
