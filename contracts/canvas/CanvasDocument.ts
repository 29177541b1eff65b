// The records of a canvas as the service sends them.

export type CanvasNodeType = 'markdown' | 'image' | 'video';
export type CanvasEdgeType = 'instruction' | 'reference' | 'derived';

export interface CanvasPoint {
  x: number;
  y: number;
}

export interface CanvasSize {
  width: number;
  height: number;
}

export interface CanvasBox extends CanvasPoint, CanvasSize {}

/** A world point p is drawn at p × zoom + (x, y). */
export interface CanvasViewport extends CanvasPoint {
  zoom: number;
}

export interface CanvasListItem {
  id: string;
  title: string;
  cover_preview_url?: string;
  node_count: number;
  updated_at: string;
}

export interface CanvasWorkspace {
  title: string;
  revision: number;
  viewport: CanvasViewport;
  last_selected_node_id: string | null;
  cover_node_id: string | null;
  total_consumed_credits: number | string;
}

export interface CanvasNodePayload {
  type?: string;
  asset_type?: string;
  media_type?: string;
  preview_url?: string;
  download_url?: string;
  url?: string;
  thumbnail_url?: string;
  video_url?: string;
  image_url?: string;
  asset_id?: string;
  assetId?: string;
  file_name?: string;
  mime_type?: string;
  duration_seconds?: number;
  attributes?: Record<string, unknown>;
  markdown?: string;
  text?: string;
  excerpt?: string;
  prompt?: string;
  [field: string]: unknown;
}

/** The request that a derived node is run from. */
export interface CanvasDerivativeSpec {
  action: string;
  params?: Record<string, unknown>;
  source_node_id?: string;
  [field: string]: unknown;
}

/** One run fills all cards with the same id; the card shows the picture with its index. */
export interface CanvasSetPlace {
  id: string;
  index: number;
}

/** Extra fields of a video model's schema are also stored at the top level. */
export interface CanvasEditorState {
  message?: string;
  logical_model_key?: string;
  media_type?: string;
  aspect_ratio?: string;
  resolution?: string;
  size?: string;
  quality?: string;
  duration_seconds?: number;
  generate_audio?: boolean;
  generate_count?: number;
  business_mode?: string;
  params?: Record<string, unknown>;
  video_fields?: Record<string, unknown>;
  canvas_derivative_spec?: CanvasDerivativeSpec;
  canvas_derivative_set?: CanvasSetPlace;
  /** The run of a deleted card, whose result belongs into this one. */
  canvas_awaited_run?: string;
  shot_split_source_version?: number;
  current_markdown?: string;
  [field: string]: unknown;
}

export interface CanvasNode {
  id: string;
  type: CanvasNodeType;
  title: string;
  position: CanvasPoint;
  size: CanvasSize;
  z_index: number;
  /** "pending", "running", "generating" or "failed"; any other value is idle. */
  status: string;
  current_version: number;
  current_payload: CanvasNodePayload | null;
  editor_state: CanvasEditorState;
  last_output_payload: CanvasNodePayload | null;
  last_run_error: string | null;
  last_run_failure_context: Record<string, unknown> | null;
  /** The id of the run under way. */
  active_run: string | null;
  card_role: string;
  input_slot: unknown;
  created_at: string;
  updated_at: string;
}

export interface CanvasEdge {
  id: string;
  source_node_id: string;
  target_node_id: string;
  source_handle: string | null;
  target_handle: string | null;
  edge_type: CanvasEdgeType;
  label: string | null;
  created_at: string;
}

export interface CanvasDocument {
  workspace: CanvasWorkspace;
  nodes: CanvasNode[];
  edges: CanvasEdge[];
}

export interface CanvasRun {
  run_id: string;
  node_id: string;
  canvas_id?: string;
  status: 'pending' | 'running' | 'succeeded' | 'failed' | 'cancelled';
  error_message?: string;
  /** "derivative" for derivative actions. */
  run_kind?: string;
  result?: Record<string, unknown> | null;
}

export interface CanvasRunReply {
  run: CanvasRun;
  /** The service already knew this operation id, so the revision did not change. */
  replayed?: boolean;
}

export interface CanvasGroup {
  id: string;
  title: string;
  node_ids: string[];
  bbox: CanvasBox;
}
