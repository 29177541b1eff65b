/*
 * Defines the in-memory canvas and the lookups by which routes reach it. A canvas owns its nodes,
 * edges, groups and runs in maps keyed by id, and these refer to each other by id rather than by
 * object. Requests go through canvasOf, which checks the owner, and then use entryOf for single
 * records, so a missing id ends in a refusal instead of undefined.
 */
import { randomUUID } from 'node:crypto';
import type { SignedInCall } from '../http/Call';
import { Refusal } from '../http/refusals';
import type { Account } from '../state/Accounts';
import type { ServiceState } from '../state/ServiceState';
import { subjectState } from '../state/subjectState';
import type { Task } from '../state/Task';

export type Fields = Record<string, unknown>;

export interface CanvasNode {
  id: string;
  type: 'markdown' | 'image' | 'video';
  title: string;
  position: { x: number; y: number };
  size: { width: number; height: number };
  z_index: number;
  status: 'idle' | 'running' | 'succeeded' | 'failed';
  /**
   * Raised by one for each successful run whose outcome is written to the node.
   */
  current_version: number;
  current_payload: Fields | null;
  editor_state: Fields;
  last_output_payload: Fields | null;
  last_run_error: string | null;
  last_run_failure_context: null;
  /**
   * Names the one run whose outcome may be written to this node. It is cleared on writing, so the
   * outcome lands once and a run that is not named here cannot overwrite the content.
   */
  active_run: string | null;
  card_role: string;
  input_slot: null;
  created_at: string;
  updated_at: string;
}

export interface CanvasEdge {
  id: string;
  source_node_id: string;
  target_node_id: string;
  source_handle: null;
  target_handle: null;
  edge_type: string;
  label: null;
  created_at: string;
}

export interface CanvasGroup {
  id: string;
  title: string;
  /**
   * Ids of nodes on the same canvas, without duplicates when the group is created.
   */
  node_ids: string[];
  bbox: Fields;
}

/** A run is a task of the common ledger, with the operation id as its client request id. */
export interface CanvasRun {
  id: string;
  nodeId: string;
  task: Task;
  /**
   * Counts only once the task is no longer open. Until then the run still reports pending or
   * running.
   */
  isCancelled: boolean;
  /** The node's content once the task has completed. */
  result: Fields;
  /** The content of the cards that are added below the node. */
  furtherResults: Fields[];
  kind: 'generation' | 'derivative';
}

export interface Canvas {
  id: string;
  owner: Account;
  title: string;
  /**
   * Starts at 0. A change must name the current value, and success raises it by one.
   */
  revision: number;
  viewport: { x: number; y: number; zoom: number };
  selectedNodeId: string | null;
  coverNodeId: string | null;
  nodes: Map<string, CanvasNode>;
  edges: Map<string, CanvasEdge>;
  groups: Map<string, CanvasGroup>;
  runs: Map<string, CanvasRun>;
  /** The first reply to each operation id. */
  replies: Map<string, Fields>;
  /**
   * Milliseconds of the service clock, which the canvas list sorts by.
   */
  updatedAt: number;
}

export const canvasesOf = subjectState(() => new Map<string, Canvas>());

/**
 * A UUID without its dashes leaves 32 hexadecimal digits after the kind and an underscore.
 */
export const newId = (kind: string): string => `${kind}_${randomUUID().replaceAll('-', '')}`;

/**
 * The canvas is registered before it is returned, so callers that fill it afterwards change the
 * stored object.
 */
export function addCanvas(state: ServiceState, owner: Account, title: string): Canvas {
  const canvas: Canvas = {
    id: newId('canvas'),
    owner,
    title,
    revision: 0,
    viewport: { x: 0, y: 0, zoom: 1 },
    selectedNodeId: null,
    coverNodeId: null,
    nodes: new Map(),
    edges: new Map(),
    groups: new Map(),
    runs: new Map(),
    replies: new Map(),
    updatedAt: state.clock.now(),
  };
  canvasesOf(state).set(canvas.id, canvas);
  return canvas;
}

/**
 * The id may come straight from a request body. Turning it into text means a missing id is looked
 * up as the word undefined and refused like any unknown one.
 */
export function entryOf<Entry>(entries: Map<string, Entry>, id: unknown): Entry {
  const entry = entries.get(String(id));
  if (!entry) throw new Refusal('unknownRecord', `no record ${id}`);
  return entry;
}

/** The canvas that a request names. Another account's canvases look unknown. */
export function canvasOf({ state, account, params }: SignedInCall): Canvas {
  // The owner check uses the same kind of refusal as a missing canvas, though the message differs.
  const canvas = entryOf(canvasesOf(state), params.canvasId);
  if (canvas.owner !== account) throw new Refusal('unknownRecord', `no canvas ${canvas.id}`);
  return canvas;
}
