import type { CanvasEdge, CanvasNode } from '../../../contracts/canvas/CanvasDocument';
import { createLimiter } from '../../base/createLimiter';
import type { CanvasDocumentStore } from '../document/createCanvasDocument';
import type { MediaFit } from '../layout/createMediaFit';

/** The document replaces its lists and never changes them, so an entry needs no copy. */
interface HistoryEntry {
  nodes: readonly CanvasNode[];
  edges: readonly CanvasEdge[];
}

const MAX_ENTRIES = 50;

/**
 * Undo and redo of position, size, stacking order and edges. They apply only to nodes that exist both in the entry and
 * now, so no step removes a node, revives a deleted one or changes content.
 */
export function createHistory(document: CanvasDocumentStore, mediaFit: MediaFit) {
  const undoStack: HistoryEntry[] = [];
  const redoStack: HistoryEntry[] = [];
  // A step compares edge lists, so the edge requests before it must have been answered.
  const inTurn = createLimiter(1);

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
      const current = document.findNode(node.id);
      return current ? { ...node, size: mediaFit.sizeKeepingFit(current, node.size) } : [];
    });
    document.applyLayout({ nodes });
    const shared = new Set(nodes.map(({ id }) => id));
    const edgesOnlyIn = (edges: readonly CanvasEdge[], others: readonly CanvasEdge[]) => {
      const otherIds = new Set(others.map(({ id }) => id));
      return edges.filter(
        (edge) =>
          !otherIds.has(edge.id) && shared.has(edge.source_node_id) && shared.has(edge.target_node_id),
      );
    };
    const current = document.getState().edges;
    for (const edge of edgesOnlyIn(current, entry.edges)) await document.removeEdge(edge.id);
    for (const edge of edgesOnlyIn(entry.edges, current)) {
      await document.addEdge(edge.source_node_id, edge.target_node_id, edge.edge_type);
    }
  }

  async function step(from: HistoryEntry[], to: HistoryEntry[]) {
    await inTurn(async () => {
      const entry = from.pop();
      if (!entry) return;
      to.push(snapshot());
      await replayHistoryEntry(entry);
    });
    await document.flushLayout();
  }

  return {
    recordHistory,
    undoCanvas: () => step(undoStack, redoStack),
    redoCanvas: () => step(redoStack, undoStack),
    /** Draws an edge as one step of the history. */
    connect: (sourceId: string, targetId: string) =>
      inTurn(() => {
        recordHistory();
        return document.addEdge(sourceId, targetId, 'instruction');
      }),
  };
}

export type History = ReturnType<typeof createHistory>;
