import type { CanvasDocument, CanvasNode } from '../../../contracts/canvas/CanvasDocument';
import { isSameJson } from '../../../contracts/values/records';
import type { CanvasDocumentState } from './CanvasDocumentState';
import { isPlaceholderId } from './canvasProtocol';

/** What changed locally and has not been saved by a snapshot yet. */
export interface LayoutMarks {
  nodeIds: Set<string>;
  viewport: boolean;
  selection: boolean;
}

export const noLayoutMarks = (): LayoutMarks => ({ nodeIds: new Set(), viewport: false, selection: false });

export type NodeLayout = Pick<CanvasNode, 'id' | 'position' | 'size' | 'z_index'>;

export const withLayoutOf = (node: CanvasNode, { position, size, z_index }: NodeLayout): CanvasNode => ({
  ...node,
  position,
  size,
  z_index,
});

const reuse = <Value>(before: Value | undefined, loaded: Value): Value =>
  before && isSameJson(before, loaded) ? before : loaded;

/** Reuses equal entries, and the list itself when all are, so that a reload renders only what changed. */
function reuseList<Entry extends { id: string }>(
  before: readonly Entry[],
  loaded: Entry[],
): readonly Entry[] {
  const byId = new Map(before.map((entry) => [entry.id, entry]));
  const merged = loaded.map((entry) => reuse(byId.get(entry.id), entry));
  const isSame = merged.length === before.length && merged.every((entry, index) => entry === before[index]);
  return isSame ? before : merged;
}

/** The loaded document with what the service cannot know yet: placeholders, and unsaved layout, view and selection. */
export function mergeLoadedDocument(local: CanvasDocumentState, loaded: CanvasDocument, marks: LayoutMarks) {
  const moved = new Map(local.nodes.filter(({ id }) => marks.nodeIds.has(id)).map((node) => [node.id, node]));
  const nodes = [
    ...loaded.nodes.map((node) => withLayoutOf(node, moved.get(node.id) ?? node)),
    ...local.nodes.filter(({ id }) => isPlaceholderId(id)),
  ];
  const nodeIds = new Set(nodes.map(({ id }) => id));
  const placeholderEdges = local.edges.filter(
    (edge) =>
      isPlaceholderId(edge.id) && nodeIds.has(edge.source_node_id) && nodeIds.has(edge.target_node_id),
  );
  // Later, another computer may have saved its own. Taking those over would move the board under the user's pointer.
  const isFirst = !local.workspace;
  const viewport = isFirst && !marks.viewport ? loaded.workspace.viewport : local.viewport;
  const selectedId = isFirst && !marks.selection ? loaded.workspace.last_selected_node_id : local.selectedId;
  return {
    workspace: { ...loaded.workspace, viewport },
    viewport,
    nodes: reuseList(local.nodes, nodes),
    edges: reuseList(local.edges, [...loaded.edges, ...placeholderEdges]),
    selectedId: selectedId && nodeIds.has(selectedId) ? selectedId : null,
  };
}
