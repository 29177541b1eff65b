import type { CanvasEdge, CanvasNode } from '../../../contracts/canvas/CanvasDocument';

interface Graph {
  nodes: readonly CanvasNode[];
  edges: readonly CanvasEdge[];
}

/** The edges at a node, in either direction, each with the node at its other end. */
export function connectionsOf(nodeId: string, { nodes, edges }: Graph) {
  const touching = edges.filter((edge) => [edge.source_node_id, edge.target_node_id].includes(nodeId));
  return touching.flatMap((edge) => {
    const otherId = edge.source_node_id === nodeId ? edge.target_node_id : edge.source_node_id;
    const other = nodes.find(({ id }) => id === otherId);
    return other ? { edge, other } : [];
  });
}
