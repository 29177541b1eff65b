import { createStore } from 'zustand/vanilla';
import type { CanvasGroup, CanvasNode } from '../../../contracts/canvas/CanvasDocument';
import type { CanvasOperation } from '../../../contracts/canvas/canvasRequests';
import { UserRefusal } from '../../../contracts/errors/customerMessage';
import { surroundings } from '../../base/surroundings';
import { canvasErrorMessage, isDefiniteRefusal, revisionConflictOf } from '../document/canvasProtocol';
import { boundingBox, nodeBoxOf } from '../geometry/boardGeometry';
import type { CanvasDocumentStore } from './createCanvasDocument';

interface GroupsState {
  groups: readonly CanvasGroup[];
  /** A write is running. */
  busy: boolean;
  error: string;
}

export const MAX_GROUP_TITLE = 200;
const MAX_MEMBERS = 200;
const READ_AGAIN_MS = 15_000;

/** The named groups of one canvas. Writes take their turn in the document's queue and reload the document. */
export function createCanvasGroups(document: CanvasDocumentStore) {
  const { apiClient, canvasId } = document;
  const store = createStore<GroupsState>(() => ({ groups: [], busy: false, error: '' }));
  const update = (state: Partial<GroupsState>) => document.isCurrent() && store.setState(state);
  /** A retry of the same change repeats its operation id, so that the service applies it once. */
  const preparedRequests = new Map<string, CanvasOperation>();
  /** By the id of a group: the one that has taken its place. */
  const successors = new Map<string, string>();
  let latestRead = 0;

  async function refresh() {
    if (!document.isCurrent()) return;
    const read = ++latestRead;
    const isLatest = () => read === latestRead;
    try {
      const { groups } = await apiClient.listCanvasGroups(canvasId);
      if (isLatest()) update({ groups: Array.isArray(groups) ? groups : [], error: '' });
    } catch (error) {
      if (!isLatest()) return;
      update({ error: canvasErrorMessage(error, '读取分组失败') });
      if (!isDefiniteRefusal(error)) surroundings.after(READ_AGAIN_MS, () => isLatest() && void refresh());
    }
  }

  async function prepare(key: string): Promise<CanvasOperation> {
    const prepared = preparedRequests.get(key);
    if (prepared) return prepared;
    const { groups, revision } = await apiClient.listCanvasGroups(canvasId);
    if (!Number.isSafeInteger(revision) || revision < 0) throw new UserRefusal('画布版本无效，请重新打开');
    if (Array.isArray(groups)) update({ groups, error: '' });
    const request = {
      expected_revision: revision,
      client_op_id: `canvas-group:${surroundings.randomUuid()}`,
    };
    preparedRequests.set(key, request);
    return request;
  }

  async function write(
    change: unknown[],
    send: (request: CanvasOperation) => Promise<void>,
  ): Promise<boolean> {
    if (!document.isCurrent() || store.getState().busy) return false;
    const key = JSON.stringify(change);
    update({ busy: true, error: '' });
    try {
      if (!(await document.flushLayout())) return false;
      await document.writeAndReload(async () => {
        const request = await prepare(key);
        // The write overtakes a read that is under way.
        latestRead++;
        await send(request);
      });
      preparedRequests.delete(key);
      return document.isCurrent();
    } catch (error) {
      if (revisionConflictOf(error)) {
        preparedRequests.delete(key);
        await refresh();
      }
      update({ error: canvasErrorMessage(error, '分组未能保存，请重试') });
      return false;
    } finally {
      update({ busy: false });
    }
  }

  const groupsWithout = (id: string) => store.getState().groups.filter((group) => group.id !== id);

  function storeGroup({ group }: { group?: CanvasGroup }): CanvasGroup {
    if (!group?.id) throw new UserRefusal('服务端未返回分组');
    update({ groups: [...groupsWithout(group.id), group] });
    return group;
  }

  async function create(nodes: readonly CanvasNode[], title = '分组'): Promise<CanvasGroup | null> {
    const ids = nodes.map(({ id }) => id);
    const bbox = boundingBox(nodes.map(nodeBoxOf));
    if (!bbox || ids.length > MAX_MEMBERS || new Set(ids).size < ids.length) {
      update({ error: '请选择 1–200 个不重复的节点' });
      return null;
    }
    if (!Object.values(bbox).every(Number.isFinite) || bbox.width <= 0 || bbox.height <= 0) {
      update({ error: '节点位置无效' });
      return null;
    }
    const body = { title, node_ids: ids, bbox };
    let created: CanvasGroup | null = null;
    await write(['create', body], async (request) => {
      created = storeGroup(await apiClient.createCanvasGroup(canvasId, { ...body, ...request }));
    });
    return created;
  }

  /** Dissolves the group; its nodes stay. */
  const remove = (id: string): Promise<boolean> =>
    write(['delete', id], async (request) => {
      const { deleted } = await apiClient.deleteCanvasGroup(canvasId, id, request);
      if (deleted !== true) throw new UserRefusal('服务端未确认分组删除');
      update({ groups: groupsWithout(id) });
    });

  return {
    getState: store.getState,
    subscribe: store.subscribe,
    refresh,
    clearError: () => update({ error: '' }),

    create: async (nodes: readonly CanvasNode[]): Promise<boolean> => (await create(nodes)) !== null,
    remove,

    /** Puts restored nodes back into their former group. The service keeps no empty group and adds no members. */
    async rejoin(former: CanvasGroup, nodeIds: readonly string[]): Promise<void> {
      await refresh();
      const id = successors.get(former.id) ?? former.id;
      const remaining = store.getState().groups.find((group) => group.id === id);
      const members = [...(remaining?.node_ids ?? []), ...nodeIds].flatMap(
        (each) => document.findNode(each) ?? [],
      );
      const renewed = await create(members, remaining?.title ?? former.title);
      if (!renewed) return;
      successors.set(former.id, renewed.id);
      if (remaining) await remove(remaining.id);
    },

    async rename(id: string, text: string): Promise<boolean> {
      const title = [...text.trim()].slice(0, MAX_GROUP_TITLE).join('');
      if (!title) return false;
      return write(
        ['rename', id, title],
        async (request) =>
          void storeGroup(await apiClient.patchCanvasGroup(canvasId, id, { title, ...request })),
      );
    },
  };
}

export type CanvasGroups = ReturnType<typeof createCanvasGroups>;
