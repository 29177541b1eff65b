import type {
  CanvasEdge,
  CanvasNode,
  CanvasRun,
  CanvasViewport,
  CanvasWorkspace,
} from '../../../contracts/canvas/CanvasDocument';
import type { CanvasModelRoutes } from '../../../contracts/canvas/CanvasModelRoutes';
import type { MessageReason } from '../../ui/Tone';
import type { CanvasRevisionConflict } from './canvasProtocol';

/** Every change makes new lists; untouched nodes and edges keep their identity, also across a reload. */
export interface CanvasDocumentState {
  loading: boolean;
  /** Why the last load failed. */
  error: string;
  /** Set from a revision conflict until the reload that follows it has succeeded. */
  conflict: CanvasRevisionConflict | null;
  notice: string;
  /** Of the notice. */
  noticeReason?: MessageReason;
  /** Replaced by each load and rename. Its viewport is the local one while that is not saved. */
  workspace: CanvasWorkspace | null;
  /** The last one loaded or passed to `applyLayout`. */
  viewport: CanvasViewport;
  nodes: readonly CanvasNode[];
  edges: readonly CanvasEdge[];
  selectedId: string | null;
  /** The latest run by node id. */
  runs: Readonly<Record<string, CanvasRun>>;
  models: CanvasModelRoutes | null;
  modelsError: string;
  submittingNodeIds: readonly string[];
  /** Nodes whose last run request has an unconfirmed outcome. */
  recoveryNodeIds: readonly string[];
  /** By node id: the attached images that are already on the canvas. */
  linkedReferenceImageIds: Readonly<Record<string, readonly string[]>>;
}

export const EMPTY_CANVAS_STATE: CanvasDocumentState = {
  loading: true,
  error: '',
  conflict: null,
  notice: '',
  workspace: null,
  viewport: { x: 0, y: 0, zoom: 1 },
  nodes: [],
  edges: [],
  selectedId: null,
  runs: {},
  models: null,
  modelsError: '',
  submittingNodeIds: [],
  recoveryNodeIds: [],
  linkedReferenceImageIds: {},
};
