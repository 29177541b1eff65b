import type { CanvasEdge, CanvasNode } from '../../../contracts/canvas/CanvasDocument';
import { createLimiter } from '../../../contracts/values/createLimiter';
import type { MediaFit } from '../store/createMediaFit';
import { createDeletedNodes, type DeletedNodesContext } from './createDeletedNodes';

/** The document replaces its lists and never changes them, so an entry needs no copy. */
interface HistoryEntry {
  nodes: readonly CanvasNode[];
  edges: readonly CanvasEdge[];
}

interface HistoryContext extends DeletedNodesContext {
  mediaFit: MediaFit;
}

const MAX_ENTRIES = 50;

/**
 * Undo and redo of position, size, stacking order and edges. A step also restores the nodes that the user has deleted
 * since, because they may hold paid results. It removes no node and changes no content.
 */
export function createHistory({ mediaFit, ...context }: HistoryContext) {
  const { document } = context;
  const undoStack: HistoryEntry[] = [];
  const redoStack: HistoryEntry[] = [];
  // A step compares edge lists, so the edge requests before it must have been answered.
  const inTurn = createLimiter(1);
  const deletedNodes = createDeletedNodes(context);
  const { currentId } = deletedNodes;

  const snapshot = (): HistoryEntry => {
    const { nodes, edges } = document.getState();
    return { nodes, edges };
  };

  function recordHistory() {
    undoStack.push(snapshot());
    if (undoStack.length > MAX_ENTRIES) undoStack.shift();
    redoStack.length = 0;
  }

  async function replayHistoryEntry(entry: HistoryEntry) {
    const nodes = entry.nodes.flatMap((node) => {
      const current = document.findNode(currentId(node.id));
      return current ? { ...node, id: current.id, size: mediaFit.sizeKeepingFit(current, node.size) } : [];
    });
    document.applyLayout({ nodes });
    const entryEdges = entry.edges.map((edge) => ({
      ...edge,
      id: document.resolveId(edge.id),
      source_node_id: currentId(edge.source_node_id),
      target_node_id: currentId(edge.target_node_id),
    }));
    const shared = new Set(nodes.map(({ id }) => id));
    const edgesOnlyIn = (edges: readonly CanvasEdge[], others: readonly CanvasEdge[]) => {
      const otherIds = new Set(others.map(({ id }) => id));
      return edges.filter(
        (edge) =>
          !otherIds.has(edge.id) && shared.has(edge.source_node_id) && shared.has(edge.target_node_id),
      );
    };
    const current = document.getState().edges;
    for (const edge of edgesOnlyIn(current, entryEdges)) await document.removeEdge(edge.id);
    for (const edge of edgesOnlyIn(entryEdges, current)) {
      await document.addEdge(edge.source_node_id, edge.target_node_id, edge.edge_type);
    }
  }

  async function step(from: HistoryEntry[], to: HistoryEntry[]) {
    await inTurn(async () => {
      // Taken first, since the user may add an entry meanwhile.
      const entry = from.pop();
      if (!entry) return;
      if (!(await deletedNodes.restore(entry.nodes.map(({ id }) => id)))) return void from.push(entry);
      to.push(snapshot());
      await replayHistoryEntry(entry);
    });
    await document.flushLayout();
  }

  return {
    recordHistory,
    /** Deletes the nodes as one step of the history. Stops, and answers false, at the first that the service keeps. */
    deleteNodes: (ids: readonly string[]): Promise<boolean> =>
      inTurn(async () => {
        // In its turn, or an undo that was pressed before would use up the entry.
        recordHistory();
        for (const id of ids) if (!(await deletedNodes.delete(id))) return false;
        return true;
      }),
    undoCanvas: () => step(undoStack, redoStack),
    redoCanvas: () => step(redoStack, undoStack),
    /** Draws an edge as one step of the history. */
    connect: (sourceId: string, targetId: string) =>
      inTurn(() => {
        recordHistory();
        return document.addEdge(sourceId, targetId, 'instruction');
      }),
    /** Removes an edge as one step of the history. */
    disconnect: (edgeId: string) =>
      inTurn(() => {
        recordHistory();
        return document.removeEdge(edgeId);
      }),
  };
}

export type History = ReturnType<typeof createHistory>;
