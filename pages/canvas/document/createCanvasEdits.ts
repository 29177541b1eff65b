/*
 * Carries out edits of nodes and edges: an edit runs as a turn of the replica's queue, sends its
 * request and then applies the reply to the local lists. A new node or copy can be shown first as
 * a placeholder, whose id is exchanged for the stored one once the service answers, so ids are
 * resolved inside the turn and not when the edit is made. Copying, deletions and changes of edges
 * flush the pending layout first, which puts that save ahead of them in the queue. A turn that
 * fails yields null, which the methods hand on or turn into false.
 */
import type {
  CanvasEdgeType,
  CanvasNode,
  CanvasNodePayload,
  CanvasNodeType,
  CanvasPoint,
} from '../../../contracts/canvas/CanvasDocument';
import type {
  CanvasNodeChanges,
  CanvasOperation,
  NewCanvasNode,
} from '../../../contracts/canvas/canvasRequests';
import type { CanvasReplica } from './CanvasReplica';
import { defaultNodeTitle, NEW_NODE_SIZE, referenceNodesOf } from './canvasNodes';
import { isDefiniteRefusal, isPlaceholderId, revisionConflictOf } from './canvasProtocol';
import { geometryOf, type LayoutSaver } from './createLayoutSaver';
import { createPlaceholders } from './createPlaceholders';
import { withLayoutOf } from './mergeLoadedDocument';

const COPY_OFFSET = 40;

/**
 * Requests carry whole coordinates, so 10.4 goes out as 10, while local nodes may keep the
 * fraction.
 */
const wholePosition = ({ x, y }: CanvasPoint) => ({ position_x: Math.round(x), position_y: Math.round(y) });

/** Below and right of the original, but never exactly over an earlier copy. */
function placeForCopy({ x, y }: CanvasPoint, nodes: readonly CanvasNode[]): CanvasPoint {
  // An original at (100, 100) puts the copy at (140, 140). With a node exactly there, the next try
  // is (180, 180); one at (141, 140) does not count as taken. Each try lies further out and the
  // list is finite, so the search ends.
  const place = { x: x + COPY_OFFSET, y: y + COPY_OFFSET };
  const isTaken = nodes.some(({ position }) => position.x === place.x && position.y === place.y);
  return isTaken ? placeForCopy(place, nodes) : place;
}

/** Sends changes of a node, inside a turn of the queue. The local layout may be newer than the reply's, and stays. */
export async function saveNodeChanges(replica: CanvasReplica, nodeId: string, changes: CanvasNodeChanges) {
  const saved = await replica.send((operation) =>
    replica.apiClient.patchCanvasNode(replica.canvasId, nodeId, { ...changes, ...operation }),
  );
  replica.updateNode(nodeId, (local) => withLayoutOf(saved, local));
}

/**
 * Changes of nodes and edges. Each takes its place in the queue before it first waits, so edits are sent in the order
 * they were made, and looks its nodes up when its turn comes.
 */
export function createCanvasEdits(replica: CanvasReplica, layout: LayoutSaver) {
  const { apiClient, canvasId } = replica;
  const placeholders = createPlaceholders(replica, layout);

  /** The id under which the service knows a listed node. */
  function storedId(nodeId: string): string | null {
    // Null covers both a placeholder that has not been stored yet and a node that has left the
    // list, so callers stop before sending.
    const id = placeholders.resolveId(nodeId);
    return !isPlaceholderId(id) && replica.findNode(id) ? id : null;
  }

  /** Repeats a request without an answer. The service answers a known operation with its first reply. */
  async function sendSurely<Reply>(request: (operation: CanvasOperation) => Promise<Reply>): Promise<Reply> {
    // Taken once for both attempts: under a new operation the service would carry out the repeat
    // as a second edit.
    const operation = replica.nextOperation();
    try {
      return await replica.send(request, operation);
    } catch (error) {
      // With these errors the outcome is known, so only other failures are repeated, and just
      // once. A second failure goes to the caller.
      if (isDefiniteRefusal(error) || revisionConflictOf(error)) throw error;
      return replica.send(request, operation);
    }
  }

  const createNode = (node: NewCanvasNode) =>
    replica.send((operation) => apiClient.createCanvasNode(canvasId, { ...node, ...operation }));

  // False means that the turn failed or that the node has no stored id when its turn comes;
  // nothing is sent in the second case.
  async function patch(nodeId: string, changes: CanvasNodeChanges, fallback: string): Promise<boolean> {
    const saved = await replica.change(fallback, async () => {
      const id = storedId(nodeId);
      if (id) await saveNodeChanges(replica, id, changes);
      return id;
    });
    return saved !== null;
  }

  // The exchange of ids happens inside the turn, so edits queued behind it already find the real
  // id. When the store step fails or gives null, the placeholder is dropped again with its edges.
  async function storePlaceholder(id: string, fallback: string, store: () => Promise<CanvasNode | null>) {
    const stored = await replica.change(fallback, async () => {
      const node = await store();
      if (node) placeholders.replace(id, node);
      return node;
    });
    if (!stored) placeholders.remove(id);
    return stored;
  }

  return {
    addNodeOptimistic: placeholders.add,
    removeNodeLocal: placeholders.remove,
    resolveId: placeholders.resolveId,
    elementKey: placeholders.elementKey,

    addNode: (type: CanvasNodeType, position: CanvasPoint) =>
      replica.change('节点创建失败', async () => {
        const title = defaultNodeTitle(type);
        const node = await createNode({
          node_type: type,
          title,
          ...wholePosition(position),
          ...NEW_NODE_SIZE,
        });
        replica.setState(({ nodes }) => ({ nodes: [...nodes, node] }));
        return node;
      }),

    async persistOptimisticNode(placeholderId: string): Promise<CanvasNode | null> {
      if (!isPlaceholderId(placeholderId)) return null;
      return storePlaceholder(placeholderId, '节点创建失败', async () => {
        // Read only now, so a title or position changed while waiting is what gets stored. For a
        // placeholder removed in the meantime nothing is sent.
        const placeholder = replica.findNode(placeholderId);
        if (!placeholder) return null;
        const { type, title, position, status, editor_state } = placeholder;
        const geometry = { ...geometryOf(placeholder), ...wholePosition(position) };
        const node = await createNode({ node_type: type, title, ...geometry, editor_state });
        if (editor_state.canvas_derivative_spec) replica.awaitingFirstRun.add(node.id);
        // The placeholder's status and exact position win over the reply, so the card does not
        // jump to the rounded place.
        return { ...node, status, position };
      });
    },

    /** `onShown` gets the placeholder, before the service is asked. */
    async duplicateNode(nodeId: string, onShown = (_copy: CanvasNode) => {}): Promise<CanvasNode | null> {
      const source = replica.findNode(nodeId);
      if (!source) return null;
      const { size, editor_state, current_payload, last_output_payload, current_version } = source;
      const position = placeForCopy(source.position, replica.getState().nodes);
      const copy = placeholders.add(source.type, position, {
        title: `${source.title} 副本`,
        size,
        editor_state,
        current_payload,
        last_output_payload,
        current_version,
      });
      onShown(copy);
      void layout.flushLayout();
      return storePlaceholder(copy.id, '复制失败', async () => {
        // The original may itself have been a placeholder when the copy was asked for; an earlier
        // turn can have stored it by now.
        const source_node_id = storedId(nodeId);
        if (!source_node_id) return null;
        const request = { source_node_id, ...wholePosition(position) };
        return sendSurely((operation) =>
          apiClient.duplicateCanvasNode(canvasId, { ...request, ...operation }),
        );
      });
    },

    patchNode: (nodeId: string, changes: CanvasNodeChanges) => patch(nodeId, changes, '节点未能保存'),

    async writeNodePayload(nodeId: string, payload: CanvasNodePayload, commitReason = 'manual_edit') {
      const saved = await patch(
        nodeId,
        { current_payload: payload, commit_reason: commitReason },
        '内容未能保存',
      );
      if (saved) replica.awaitingFirstRun.delete(nodeId);
      return saved;
    },

    async removeNode(nodeId: string): Promise<boolean> {
      // Started outside the turn, so it is ahead in the queue. Started inside, it would wait for
      // the very turn that waits for it.
      const layoutSaved = layout.flushLayout();
      const removed = await replica.change('节点删除失败', async () => {
        const id = placeholders.resolveId(nodeId);
        if (!(await layoutSaved) || isPlaceholderId(id)) return false;
        if (!replica.findNode(id)) return true;
        await replica.send(({ expected_revision }) =>
          apiClient.deleteCanvasNode(canvasId, id, expected_revision),
        );
        placeholders.remove(id);
        return true;
      });
      return removed === true;
    },

    /** Stores a deleted node again, under a new id. Its edges are not restored. */
    restoreNode: (deleted: CanvasNode) =>
      replica.change('节点创建失败', async () => {
        const { type, title, position, editor_state, current_payload } = deleted;
        const geometry = { ...geometryOf(deleted), ...wholePosition(position) };
        const node = await sendSurely((operation) =>
          apiClient.createCanvasNode(canvasId, {
            ...{ node_type: type, title, ...geometry, editor_state },
            ...operation,
          }),
        );
        // The create request does not carry the content, so it follows in a second one. A node
        // without content skips that, and the node joins the local list only afterwards.
        const content = { current_payload: current_payload ?? undefined, commit_reason: 'manual_edit' };
        const restored = current_payload
          ? await sendSurely((operation) =>
              apiClient.patchCanvasNode(canvasId, node.id, { ...content, ...operation }),
            )
          : node;
        replica.setState(({ nodes }) => ({ nodes: [...nodes, restored] }));
        return restored;
      }),

    async addEdge(
      sourceId: string,
      targetId: string,
      type: CanvasEdgeType = 'instruction',
      replacedId?: string,
    ) {
      if (sourceId === targetId) return false;
      void layout.flushLayout();
      const added = await replica.change('连线未能创建', async () => {
        const [source_node_id, target_node_id] = [storedId(sourceId), storedId(targetId)];
        if (!source_node_id || !target_node_id) return false;
        // A second edge would give the input twice. An earlier request may have been carried out without a reply.
        const inputs = type === 'derived' ? [] : referenceNodesOf(target_node_id, replica.getState());
        // An existing input counts as success. Derived edges get an empty list above and so pass
        // this check.
        if (inputs.some(({ id }) => id === source_node_id)) return true;
        const edge = await replica.send((operation) =>
          apiClient.createCanvasEdge(canvasId, {
            source_node_id,
            target_node_id,
            edge_type: type,
            ...operation,
          }),
        );
        if (replacedId) placeholders.noteStored(replacedId, edge.id);
        replica.setState(({ edges }) => {
          // Without a replaced edge, or when it has left the list, the index is -1 and the new
          // edge is appended; otherwise it takes the old one's position.
          const index = edges.findIndex(({ id }) => id === replacedId);
          return { edges: index < 0 ? [...edges, edge] : edges.with(index, edge) };
        });
        return true;
      });
      return added === true;
    },

    async removeEdge(edgeId: string): Promise<boolean> {
      // A placeholder edge has no id that the service could delete, so the call ends without a
      // turn.
      if (isPlaceholderId(edgeId)) return false;
      void layout.flushLayout();
      const removed = await replica.change('连线删除失败', async () => {
        if (!replica.getState().edges.some(({ id }) => id === edgeId)) return true;
        await replica.send(({ expected_revision }) =>
          apiClient.deleteCanvasEdge(canvasId, edgeId, expected_revision),
        );
        replica.setState(({ edges }) => ({ edges: edges.filter(({ id }) => id !== edgeId) }));
        return true;
      });
      return removed === true;
    },
  };
}

export type CanvasEdits = ReturnType<typeof createCanvasEdits>;
