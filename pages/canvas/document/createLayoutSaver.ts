import type { CanvasNode, CanvasViewport } from '../../../contracts/canvas/CanvasDocument';
import type { CanvasSnapshotPatch } from '../../../contracts/canvas/canvasRequests';
import { UserRefusal } from '../../../contracts/errors/customerMessage';
import { surroundings } from '../../base/surroundings';
import { clampZoom } from '../geometry/boardGeometry';
import type { CanvasReplica } from './CanvasReplica';
import { CANVAS_REFRESHED, isPlaceholderId } from './canvasProtocol';
import { type NodeLayout, withLayoutOf } from './mergeLoadedDocument';

const SAVE_DELAY_MS = 350;

const hasLayout = (node: CanvasNode, { position, size, z_index }: NodeLayout): boolean =>
  node.position.x === position.x &&
  node.position.y === position.y &&
  node.size.width === size.width &&
  node.size.height === size.height &&
  node.z_index === z_index;

export const geometryOf = ({ position, size, z_index }: NodeLayout) => ({
  position_x: position.x,
  position_y: position.y,
  width: size.width,
  height: size.height,
  z_index,
});

/** Applies geometry, view and selection locally at once, and saves them as one delayed snapshot. */
export function createLayoutSaver(replica: CanvasReplica) {
  let cancelTimer = () => {};
  let lastSave: Promise<boolean> | null = null;
  /** The notice of a failed save, which is repeated by itself. */
  let failure = '';

  function scheduleSave(): void {
    cancelTimer();
    cancelTimer = surroundings.after(SAVE_DELAY_MS, () => void flushLayout());
  }

  /** Clears the marks that can be sent. Those of placeholders stay until they have a real id. */
  function takeChanges() {
    const { marks } = replica;
    const { nodes, viewport, selectedId } = replica.getState();
    const moved = nodes.filter(({ id }) => marks.nodeIds.has(id) && !isPlaceholderId(id));
    const changes: Omit<CanvasSnapshotPatch, 'expected_revision' | 'client_op_id'> = {};
    if (marks.viewport) changes.viewport = viewport;
    if (marks.selection && !isPlaceholderId(selectedId ?? '')) changes.last_selected_node_id = selectedId;
    if (moved.length > 0) changes.nodes = moved.map((node) => ({ id: node.id, ...geometryOf(node) }));
    marks.viewport = false;
    marks.selection &&= changes.last_selected_node_id === undefined;
    for (const { id } of moved) marks.nodeIds.delete(id);
    return changes;
  }

  async function save(): Promise<boolean> {
    cancelTimer();
    const changes = takeChanges();
    if (Object.keys(changes).length === 0) return true;
    try {
      replica.revision = await replica.send(async (operation) => {
        const reply = await replica.apiClient.patchCanvasSnapshot(replica.canvasId, {
          ...operation,
          ...changes,
        });
        if (!Number.isInteger(reply?.revision)) throw new UserRefusal('布局保存未返回有效版本号');
        return reply.revision as number;
      });
      return true;
    } catch (error) {
      const { marks } = replica;
      marks.viewport ||= changes.viewport !== undefined;
      marks.selection ||= changes.last_selected_node_id !== undefined;
      for (const { id } of changes.nodes ?? []) marks.nodeIds.add(id);
      // A moved node may have been deleted elsewhere, and would be refused again.
      replica.isStale = true;
      throw error;
    }
  }

  /** Answers false without sending when the save that it waited for has failed. */
  function flushLayout(): Promise<boolean> {
    cancelTimer();
    const earlier = lastSave;
    const saved: Promise<boolean> = replica
      .change('画布布局未能保存', async () => (await earlier) !== false && save())
      .then((result) => {
        if (lastSave === saved) lastSave = null;
        const { notice } = replica.getState();
        if (result === null && notice !== CANVAS_REFRESHED) failure = notice;
        if (result && failure && failure === notice) replica.showNotice('');
        if (result) failure = '';
        return result === true;
      });
    lastSave = saved;
    return saved;
  }

  function applyNodeLayouts(layouts: readonly NodeLayout[]): void {
    const changed = new Map<string, NodeLayout>();
    for (const layout of layouts) {
      const node = replica.findNode(layout.id);
      if (!node || hasLayout(node, layout)) continue;
      changed.set(node.id, layout);
      replica.marks.nodeIds.add(node.id);
    }
    if (changed.size === 0) return;
    const nodes = replica.getState().nodes.map((node) => {
      const layout = changed.get(node.id);
      return layout ? withLayoutOf(node, layout) : node;
    });
    replica.setState({ nodes });
  }

  return {
    flushLayout,
    scheduleSave,

    select(nodeId: string | null): void {
      const { selectedId, loading } = replica.getState();
      // A running load would replace a selection that is not marked.
      if (nodeId === selectedId && !loading) return;
      replica.marks.selection = true;
      replica.setState({ selectedId: nodeId });
      scheduleSave();
    },

    /** Takes position, size and order of any of the nodes. It never adds or removes one, nor changes its content. */
    applyLayout({ nodes, viewport }: { nodes?: readonly NodeLayout[]; viewport?: CanvasViewport }): void {
      if (nodes) applyNodeLayouts(nodes);
      if (viewport) {
        const zoom = clampZoom(viewport.zoom);
        replica.marks.viewport = true;
        replica.setState({ viewport: zoom === viewport.zoom ? viewport : { ...viewport, zoom } });
      }
      scheduleSave();
    },
  };
}

export type LayoutSaver = ReturnType<typeof createLayoutSaver>;
