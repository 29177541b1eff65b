import type {
  CanvasEdgeType,
  CanvasEditorState,
  CanvasNodePayload,
  CanvasNodeType,
  CanvasViewport,
} from './CanvasDocument';

/** Sent with every change: the service refuses a stale revision and answers a known id with its first reply. */
export interface CanvasOperation {
  expected_revision: number;
  client_op_id: string;
}

export interface CanvasNodeGeometry {
  position_x: number;
  position_y: number;
  width: number;
  height: number;
  z_index?: number;
}

/** Holds only what changed. */
export interface CanvasSnapshotPatch extends CanvasOperation {
  viewport?: CanvasViewport;
  last_selected_node_id?: string | null;
  nodes?: (CanvasNodeGeometry & { id: string })[];
}

export interface NewCanvasNode extends CanvasNodeGeometry {
  node_type: CanvasNodeType;
  title: string;
  editor_state?: CanvasEditorState;
}

export interface CanvasNodeCopy {
  source_node_id: string;
  position_x: number;
  position_y: number;
}

export interface CanvasNodeChanges {
  title?: string;
  editor_state?: CanvasEditorState;
  current_payload?: CanvasNodePayload;
  commit_reason?: string;
}

export interface NewCanvasEdge {
  source_node_id: string;
  target_node_id: string;
  edge_type: CanvasEdgeType;
}
