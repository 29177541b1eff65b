import { createStore } from 'zustand/vanilla';
import type { CanvasNode } from '../../../contracts/canvas/CanvasDocument';
import type { CanvasOperation } from '../../../contracts/canvas/canvasRequests';
import { failureMessage } from '../../../contracts/errors/failureMessage';
import type { ApiClient } from '../../api/ApiClient';
import { currentAccountScope, isCurrentAccountScope } from '../../base/accountScope';
import { announce } from '../../base/announce';
import { withTimeout } from '../../base/withTimeout';
import type { MessageReason } from '../../ui/Tone';
import { withAwaitedRuns } from './awaitedRuns';
import { type CanvasDocumentState, EMPTY_CANVAS_STATE } from './CanvasDocumentState';
import {
  CANVAS_REFRESHED,
  canvasErrorMessage,
  isDefiniteRefusal,
  nextCanvasOpId,
  revisionConflictOf,
} from './canvasProtocol';
import { canvasQueue } from './canvasQueue';
import { withRunningSets } from './keyframeSets';
import { mergeLoadedDocument, noLayoutMarks } from './mergeLoadedDocument';

type StateChange = Partial<CanvasDocumentState>;

/** A request without an answer must not block the queue for ever. */
export const WRITE_TIMEOUT_MS = 120_000;

/**
 * The local copy of one canvas with its revision. Every request that reads or raises the revision takes a turn in one
 * queue. `load`, `send` and `report` are called inside a turn; a turn never waits for a later one.
 */
export class CanvasReplica {
  readonly store = createStore(() => EMPTY_CANVAS_STATE);
  readonly scope = currentAccountScope();
  readonly apiClient: ApiClient;
  readonly canvasId: string;
  marks = noLayoutMarks();
  /** Persisted derived nodes that show as running and may still be started once. */
  readonly awaitingFirstRun = new Set<string>();
  revision = 0;
  /** The service may know more, such as a request whose reply was lost. The next turn loads first. */
  isStale = false;
  isClosed = false;
  private indexById = new Map<string, number>();

  constructor(apiClient: ApiClient, canvasId: string) {
    this.apiClient = apiClient;
    this.canvasId = canvasId;
  }

  readonly getState = this.store.getState;
  readonly setState = (change: StateChange | ((state: CanvasDocumentState) => StateChange)): void =>
    this.store.setState((state) => {
      const next = typeof change === 'function' ? change(state) : change;
      return next.nodes ? { ...next, nodes: withRunningSets(withAwaitedRuns(next.nodes)) } : next;
    });
  /** False once the account has changed. Steps that have begun go on after the editor has closed. */
  readonly isCurrent = (): boolean => isCurrentAccountScope(this.scope);
  /** Timers run only while this holds. */
  readonly isOpen = (): boolean => !this.isClosed && this.isCurrent();
  readonly showNotice = (notice: string, noticeReason?: MessageReason): void => {
    // Also heard while another page is shown.
    if (notice && notice !== this.getState().notice) announce(`创作画布：${notice}`);
    this.setState({ notice, noticeReason });
  };

  showFailure(error: unknown, fallback?: string): void {
    const { text, reason } = failureMessage(error, fallback);
    this.showNotice(text, reason);
  }

  /** Constant time for a listed node; the index is rebuilt only when the node has changed its place in the list. */
  readonly findNode = (nodeId: string | null): CanvasNode | undefined => {
    if (!nodeId) return undefined;
    const { nodes } = this.getState();
    const node = nodes[this.indexById.get(nodeId) ?? -1];
    if (node?.id === nodeId) return node;
    if (!nodes.some(({ id }) => id === nodeId)) return undefined;
    this.indexById = new Map(nodes.map(({ id }, index) => [id, index]));
    return nodes[this.indexById.get(nodeId) ?? -1];
  };

  updateNode(nodeId: string, update: (node: CanvasNode) => CanvasNode): void {
    this.setState(({ nodes }) => ({
      nodes: nodes.map((node) => (node.id === nodeId ? update(node) : node)),
    }));
  }

  /** Gives the step its turn, also after the editor has closed. Answers null when the account has changed. */
  enqueue<Result>(step: () => Promise<Result>): Promise<Result | null> {
    const inTurn = canvasQueue(this.canvasId, this.scope);
    return inTurn(async () => {
      if (this.isStale) await this.load();
      return isCurrentAccountScope(this.scope) ? step() : null;
    });
  }

  /** A queued change. A failure becomes the notice and the answer null. */
  change<Result>(fallback: string, step: () => Promise<Result>): Promise<Result | null> {
    return this.enqueue(async () => {
      try {
        return await step();
      } catch (error) {
        await this.report(error, fallback);
        return null;
      }
    });
  }

  nextOperation(): CanvasOperation {
    return { expected_revision: this.revision, client_op_id: nextCanvasOpId() };
  }

  /** Sends a request that raises the revision by one when it is accepted. */
  async send<Reply>(
    request: (operation: CanvasOperation) => Promise<Reply>,
    operation = this.nextOperation(),
  ): Promise<Reply> {
    try {
      const reply = await withTimeout(WRITE_TIMEOUT_MS, request(operation));
      this.revision = Math.max(this.revision, operation.expected_revision + 1);
      return reply;
    } catch (error) {
      if (!isDefiniteRefusal(error)) this.isStale = true;
      throw error;
    }
  }

  async report(error: unknown, fallback: string): Promise<void> {
    const conflict = revisionConflictOf(error);
    if (!conflict) return this.showFailure(error, fallback);
    this.showNotice(CANVAS_REFRESHED);
    this.setState({ conflict });
    await this.load();
  }

  async load(): Promise<boolean> {
    if (!isCurrentAccountScope(this.scope)) return false;
    this.isStale = false;
    this.setState({ loading: true, error: '' });
    try {
      const loaded = await this.apiClient.getCanvas(this.canvasId);
      if (!isCurrentAccountScope(this.scope)) return false;
      if (!loaded?.workspace || !Array.isArray(loaded.nodes) || !Array.isArray(loaded.edges))
        throw new Error();
      const merged = mergeLoadedDocument(this.getState(), loaded, this.marks);
      this.revision = loaded.workspace.revision;
      this.setState({ ...merged, loading: false, conflict: null });
      return true;
    } catch (error) {
      this.isStale = true;
      this.setState({ loading: false, error: canvasErrorMessage(error, '画布加载失败') });
      return false;
    }
  }

  /** Reloads that wait in the queue together share one request. */
  readonly reload = async (): Promise<void> => {
    this.isStale = true;
    await this.enqueue(async () => {});
  };
}
