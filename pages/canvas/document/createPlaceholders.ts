import type {
  CanvasEdge,
  CanvasNode,
  CanvasNodeType,
  CanvasPoint,
} from '../../../contracts/canvas/CanvasDocument';
import { isoNow } from '../../base/isoNow';
import type { CanvasReplica } from './CanvasReplica';
import { defaultNodeTitle, NEW_NODE_SIZE } from './canvasNodes';
import { nextCanvasOpId, PLACEHOLDER_NODE_PREFIX, placeholderEdgeId } from './canvasProtocol';
import type { LayoutSaver } from './createLayoutSaver';
import { withLayoutOf } from './mergeLoadedDocument';

/** Nodes that are shown before the service has stored them. Nothing here sends a request. */
export function createPlaceholders(replica: CanvasReplica, layout: LayoutSaver) {
  const storedIds = new Map<string, string>();
  const placeholderIds = new Map<string, string>();

  return {
    /** What was begun with a placeholder goes on with the node that has replaced it. */
    resolveId: (id: string): string => storedIds.get(id) ?? id,

    /** The same for a placeholder and the node that replaces it, so that its element stays and a name can be typed on. */
    elementKey: (id: string): string => placeholderIds.get(id) ?? id,

    noteStored: (placeholderId: string, id: string) => void storedIds.set(placeholderId, id),

    add(type: CanvasNodeType, position: CanvasPoint, fields: Partial<CanvasNode> = {}, sourceId?: string) {
      const { nodes, edges } = replica.getState();
      const now = isoNow();
      const node: CanvasNode = {
        id: PLACEHOLDER_NODE_PREFIX + nextCanvasOpId(),
        type,
        title: defaultNodeTitle(type),
        position,
        size: NEW_NODE_SIZE,
        z_index: nodes.reduce((top, { z_index }) => Math.max(top, z_index), 0) + 1,
        status: 'running',
        current_version: 0,
        current_payload: { type },
        editor_state: {},
        last_output_payload: null,
        last_run_error: null,
        last_run_failure_context: null,
        active_run: null,
        card_role: 'generated',
        input_slot: null,
        created_at: now,
        updated_at: now,
        ...fields,
      };
      const edgeFrom = (source_node_id: string): CanvasEdge => ({
        id: placeholderEdgeId(node.id),
        source_node_id,
        target_node_id: node.id,
        source_handle: null,
        target_handle: null,
        edge_type: 'derived',
        label: null,
        created_at: now,
      });
      replica.setState({ nodes: [...nodes, node], edges: sourceId ? [...edges, edgeFrom(sourceId)] : edges });
      return node;
    },

    /** Puts the stored node in the placeholder's place, with its edges, its selection and its unsaved layout. */
    replace(placeholderId: string, stored: CanvasNode): void {
      const wasMoved = replica.marks.nodeIds.delete(placeholderId);
      if (wasMoved) replica.marks.nodeIds.add(stored.id);
      storedIds.set(placeholderId, stored.id);
      placeholderIds.set(stored.id, placeholderId);
      const placeholder = replica.findNode(placeholderId);
      const node = placeholder && wasMoved ? withLayoutOf(stored, placeholder) : stored;
      replica.setState(({ nodes, edges, selectedId }) => ({
        nodes: placeholder ? nodes.map((other) => (other === placeholder ? node : other)) : [...nodes, node],
        edges: edges.map((edge) =>
          edge.target_node_id === placeholderId ? { ...edge, target_node_id: stored.id } : edge,
        ),
        selectedId: selectedId === placeholderId ? stored.id : selectedId,
      }));
      if (wasMoved || replica.marks.selection) layout.scheduleSave();
    },

    /** Drops any node with its edges from the local lists. */
    remove(nodeId: string): void {
      replica.marks.nodeIds.delete(nodeId);
      replica.awaitingFirstRun.delete(nodeId);
      replica.setState(({ nodes, edges, selectedId }) => ({
        nodes: nodes.filter(({ id }) => id !== nodeId),
        edges: edges.filter((edge) => edge.source_node_id !== nodeId && edge.target_node_id !== nodeId),
        selectedId: selectedId === nodeId ? null : selectedId,
      }));
    },
  };
}
