import { createStore } from 'zustand/vanilla';
import { beginWait } from '../../base/pressSeries';
import { canvasErrorMessage } from '../document/canvasProtocol';
import { nodeBoxOf } from '../geometry/boardGeometry';
import { autoLayout, type LayoutResult, layoutChanged } from '../layout/autoLayout';
import { stopLayoutEngine } from '../layout/runLayoutEngine';
import type { CanvasDocumentStore } from './createCanvasDocument';

interface ArrangementContext {
  document: CanvasDocumentStore;
  recordHistory(): void;
  notify(text: string): void;
  fitView(): void;
}

interface ArrangementState {
  running: boolean;
  /** Where the nodes were before the last layout, until the user keeps or restores it. */
  restorePositions: LayoutResult | null;
}

/** Runs the automatic layout, one at a time, and offers to take it back. */
export function createArrangement({ document, recordHistory, notify, fitView }: ArrangementContext) {
  const store = createStore<ArrangementState>(() => ({ running: false, restorePositions: null }));

  function moveNodes(positions: LayoutResult) {
    const nodes = document
      .getState()
      .nodes.map((node) => ({ ...node, position: positions.get(node.id) ?? node.position }));
    document.applyLayout({ nodes });
  }

  async function arrange(selectedIds?: ReadonlySet<string>) {
    const { nodes, edges } = document.getState();
    const graph = {
      nodes: nodes.map((node) => ({ ...node, ...nodeBoxOf(node) })),
      edges: edges.map((edge) => ({ source: edge.source_node_id, target: edge.target_node_id })),
    };
    const isWaiting = beginWait();
    const result = await autoLayout(graph, selectedIds);
    if (!document.isCurrent()) return;
    const now = document.getState();
    if (now.nodes !== nodes || now.edges !== edges) return notify('画布已变化，请重新整理布局');
    if (!layoutChanged(graph, result)) return notify('已经是最整齐的布局了');
    recordHistory();
    store.setState({ restorePositions: new Map(nodes.map(({ id, position }) => [id, position])) });
    moveNodes(result);
    if (!selectedIds && isWaiting()) fitView();
    await document.flushLayout();
  }

  return {
    getState: store.getState,
    subscribe: store.subscribe,

    /** Without ids, arranges the whole canvas and fits the view to it. */
    async arrangeNodes(selectedIds?: ReadonlySet<string>) {
      if (store.getState().running || document.getState().nodes.length === 0) return;
      store.setState({ running: true });
      try {
        await arrange(selectedIds);
      } catch (error) {
        notify(canvasErrorMessage(error, '整理布局失败，请重试'));
      }
      store.setState({ running: false });
    },

    /** A large canvas takes up to a minute. */
    stop: stopLayoutEngine,

    keepArrange: () => store.setState({ restorePositions: null }),

    async restoreArrange() {
      const { restorePositions } = store.getState();
      if (!restorePositions) return;
      store.setState({ restorePositions: null });
      moveNodes(restorePositions);
      await document.flushLayout();
    },
  };
}
