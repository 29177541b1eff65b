import type { CanvasNode, CanvasRun, CanvasRunReply } from '../../../contracts/canvas/CanvasDocument';
import { UserRefusal } from '../../../contracts/errors/customerMessage';
import { isServiceRefusal, wasNeverSent } from '../../../contracts/errors/unknownOutcome';
import { asPlainObject, isSameJson } from '../../../contracts/values/records';
import { announce } from '../../base/announce';
import { createPollBackoff } from '../../base/createPollBackoff';
import { surroundings } from '../../base/surroundings';
import { deliverRun } from '../document/awaitedRuns';
import type { CanvasReplica } from '../document/CanvasReplica';
import { isNodeBusy } from '../document/canvasNodes';
import { CANVAS_REFRESHED, isDefiniteRefusal, revisionConflictOf } from '../document/canvasProtocol';
import type { LayoutSaver } from '../document/createLayoutSaver';
import { keyframeSetOf } from '../document/keyframeSets';
import { type CanvasPendingRun, PendingRunJournal, runSnapshot } from './PendingRunJournal';
import { type KnownRun, RunFollower } from './RunFollower';
import { isTerminalRun, isValidRun } from './runStatus';

const SWEEP_INTERVAL_MS = 15_000;
const RECONNECTING = '正在恢复连接';
const REPLY_UNCLEAR = '任务正在处理中';
const NODE_BLOCKED = '此节点正在处理中，可继续操作其他节点';
/** A successful recovery clears these. */
const WAITING_NOTICES = [RECONNECTING, REPLY_UNCLEAR, NODE_BLOCKED];
const SUBMIT_FAILED = '任务提交失败';
const JUST_ENDED = '任务刚刚结束；要再次生成，请停 3 秒再点';
const JUST_STARTED = '任务刚刚提交；要停止，请停 3 秒再点';

/** Also true for the run of a card that has been deleted since. */
const isRequestFor = ({ nodeId, snapshot }: CanvasPendingRun, set: readonly CanvasNode[]): boolean => {
  const { id } = asPlainObject(snapshot.editor.canvas_derivative_set);
  return set.some((card) => card.id === nodeId || (id && card.editor_state.canvas_derivative_set?.id === id));
};

/**
 * Starts paid runs and recovers them. A request is in the journal before it leaves, and its node refuses new runs
 * until the entry is settled. An open request is only ever sent again unchanged, which the service answers with its
 * first reply.
 */
export class NodeRuns {
  private readonly replica: CanvasReplica;
  private readonly layout: LayoutSaver;
  private readonly journal: PendingRunJournal;
  private readonly follower: RunFollower;
  private readonly backoff = createPollBackoff();
  /** By node id: what its latest run was asked for. */
  private readonly lastAsked = new Map<string, CanvasPendingRun['snapshot']>();
  private cancelSweep = () => {};

  constructor(replica: CanvasReplica, layout: LayoutSaver, onQuotaChanged: () => void) {
    this.replica = replica;
    this.layout = layout;
    this.journal = new PendingRunJournal(replica.canvasId, replica.scope);
    this.follower = new RunFollower(replica, this.journal, (nodeId) => {
      this.setRecovering(nodeId, false);
      if (replica.isCurrent()) onQuotaChanged();
    });
  }

  /** Blocks the journal's nodes at once, and starts the sweep when the canvas has loaded. */
  async resume(loaded: Promise<unknown>): Promise<void> {
    try {
      const nodeIds = [...this.journal.read().keys()];
      // A canvas can be opened on two pages.
      this.replica.setState({ recoveryNodeIds: nodeIds.filter((id) => !this.follower.isPolling(id)) });
    } catch (error) {
      this.replica.showFailure(error);
    }
    await loaded;
    this.sweep();
  }

  stop(): void {
    this.cancelSweep();
    this.follower.stopAll();
  }

  readonly recoveryNeeded = (nodeId: string): boolean => {
    const node = this.replica.findNode(nodeId);
    if (!this.replica.isCurrent() || this.isSubmitting(nodeId) || (node && isNodeBusy(node))) return true;
    try {
      return this.journal.read().has(nodeId);
    } catch {
      return true;
    }
  };

  /** Runs `prepare` for a node that is free, and then starts the run unless it answered false or threw. */
  async start(nodeId: string, fallback: string, prepare: (node: CanvasNode) => Promise<boolean>) {
    const { replica } = this;
    const node = replica.findNode(nodeId);
    if (!replica.isCurrent() || !node) return null;
    // One run fills the whole set, so a second would pay for all of its cards again.
    const set = keyframeSetOf(replica.getState().nodes, node).map((card) => card.node);
    if (set.some((card) => this.isAtWork(card))) return null;
    try {
      const requests = [...this.journal.read().values()];
      this.setRecovering(
        nodeId,
        requests.some((entry) => entry.nodeId === nodeId),
      );
      if (requests.some((entry) => isRequestFor(entry, set))) throw new UserRefusal(NODE_BLOCKED);
      for (const card of set) replica.awaitingFirstRun.delete(card.id);
      replica.showNotice('');
      return await this.whileSubmitting(nodeId, async () => {
        if (!(await prepare(node)) || !(await this.layout.flushLayout())) return null;
        return replica.change(SUBMIT_FAILED, () => this.submit(node));
      });
    } catch (error) {
      if (replica.isCurrent()) replica.showFailure(error, fallback);
      return null;
    }
  }

  /** Finds out what became of a node's run. A request without a known run is resolved first. */
  readonly recover = async (nodeId: string): Promise<CanvasRun | null> => {
    const { replica, follower } = this;
    if (!replica.isCurrent() || this.isSubmitting(nodeId)) return null;
    return this.whileSubmitting(nodeId, async () => {
      try {
        if (this.unansweredRequest(nodeId)) await replica.enqueue(() => this.resolveRequest(nodeId));
        const entry = this.journal.read().get(nodeId);
        const runId = entry?.runId ?? replica.findNode(nodeId)?.active_run;
        if (!entry) this.setRecovering(nodeId, false);
        if (!runId) return null;
        const known: KnownRun = { nodeId, runId, clientOpId: entry?.request.client_op_id };
        follower.stop(nodeId);
        const run = await follower.query(known);
        if (!replica.isCurrent()) return null;
        follower.record(nodeId, run);
        this.setRecovering(nodeId, false);
        if (isTerminalRun(run)) await follower.finish(known, run);
        else follower.poll(known);
        if (WAITING_NOTICES.includes(replica.getState().notice)) replica.showNotice('');
        return run;
      } catch (error) {
        if (!isDefiniteRefusal(error) || !(await this.settleForgotten(nodeId)))
          replica.showNotice(RECONNECTING);
        return null;
      }
    });
  };

  /** For a run that the service no longer knows. Its result, if any, is in the node. */
  private async settleForgotten(nodeId: string): Promise<boolean> {
    const awaited = this.replica.findNode(nodeId)?.editor_state.canvas_awaited_run;
    if (awaited) await deliverRun(this.replica, awaited);
    await this.replica.reload();
    if (!this.replica.isCurrent()) return false;
    const { error } = this.replica.getState();
    const entry = this.journal.read().get(nodeId);
    if (error || this.replica.findNode(nodeId)?.active_run) return false;
    if (entry) this.settle(entry);
    this.setRecovering(nodeId, false);
    return true;
  }

  readonly cancel = async (nodeId: string): Promise<boolean> => {
    const { replica, follower } = this;
    const known = replica.getState().runs[nodeId];
    const runId = replica.findNode(nodeId)?.active_run ?? known?.run_id;
    if (!runId || !replica.isCurrent()) return false;
    if (follower.hasJustChanged(nodeId)) {
      // The card shows the end of a run a little later.
      if (known && !isTerminalRun(known)) replica.showNotice(JUST_STARTED);
      return false;
    }
    const node = replica.findNode(nodeId);
    // It may have been asked for before a restart.
    if (node) this.lastAsked.set(nodeId, this.snapshotOf(node));
    try {
      const run = await replica.apiClient.cancelCanvasRun(replica.canvasId, runId);
      if (isValidRun(run)) follower.record(nodeId, run);
    } catch (error) {
      await replica.enqueue(() => replica.report(error, '取消失败'));
      return false;
    }
    // Only a query settles the entry: the run may have ended otherwise meanwhile.
    await this.recover(nodeId);
    return true;
  };

  private async submit({
    id: nodeId,
    current_version: seenVersion,
  }: CanvasNode): Promise<CanvasRunReply | null> {
    const { replica } = this;
    const node = replica.findNode(nodeId);
    if (!replica.isCurrent() || !node) return null;
    // A load since the user asked may have brought a run or a result that they have not seen.
    if (node.active_run || node.current_version !== seenVersion) throw new UserRefusal(CANVAS_REFRESHED);
    const snapshot = this.snapshotOf(node);
    if (isSameJson(snapshot, this.lastAsked.get(nodeId)) && this.follower.hasJustChanged(nodeId))
      throw new UserRefusal(JUST_ENDED);
    this.lastAsked.set(nodeId, snapshot);
    const entry = { nodeId, request: replica.nextOperation(), snapshot };
    try {
      this.journal.put(entry);
      // Pauses earned by an earlier run of the node must not delay the recovery of this one.
      this.backoff.begin(nodeId, undefined, true);
      return await this.send(entry);
    } catch (error) {
      // A derived node shows as running until a load says otherwise.
      if (!revisionConflictOf(error)) await replica.load();
      throw error;
    }
  }

  /** Sends a journalled request. Throws when it was refused for good; answers null while its outcome is open. */
  private async send(entry: CanvasPendingRun, isRepetition = false): Promise<CanvasRunReply | null> {
    const { replica } = this;
    const { nodeId, request } = entry;
    let reply: Partial<CanvasRunReply> | null;
    try {
      reply = await replica.send(
        () => replica.apiClient.runCanvasNode(replica.canvasId, nodeId, request),
        request,
      );
    } catch (error) {
      // A gateway may refuse with the same statuses after the service has accepted it.
      const isRefused =
        revisionConflictOf(error) !== null ||
        (isDefiniteRefusal(error) && (wasNeverSent(error) || isServiceRefusal(error, request.client_op_id)));
      // The first try may have arrived, even if this one never left.
      const isStillOpen = isRepetition && wasNeverSent(error);
      if (!isRefused || isStillOpen) return this.leaveOpen(nodeId, RECONNECTING);
      this.settle(entry);
      throw error;
    }
    const run = reply?.run;
    if (!isValidRun(run)) return this.leaveOpen(nodeId, REPLY_UNCLEAR);
    this.nameRun(entry, run.run_id);
    this.setRecovering(nodeId, false);
    if (!isRepetition) announce('创作画布：已提交');
    this.follower.record(nodeId, run);
    replica.updateNode(nodeId, (node) => ({ ...node, status: 'running', active_run: run.run_id }));
    if (isTerminalRun(run)) {
      this.settle(entry);
      await replica.load();
    } else this.follower.poll({ nodeId, runId: run.run_id, clientOpId: request.client_op_id });
    return { run, replayed: reply?.replayed === true };
  }

  /** For a request whose reply never came: takes the node's active run, or else sends the same body again. */
  private async resolveRequest(nodeId: string): Promise<void> {
    const { replica } = this;
    if (!(await replica.load())) throw new Error('The canvas did not load');
    const entry = this.unansweredRequest(nodeId);
    const node = replica.findNode(nodeId);
    if (!entry || !replica.isCurrent()) return;
    if (!node) return this.settle(entry);
    if (node.active_run) return this.nameRun(entry, node.active_run);
    try {
      await this.send(entry, true);
    } catch (error) {
      // A conflict only says that the request never arrived and the canvas has been edited since.
      if (revisionConflictOf(error)) replica.showNotice(SUBMIT_FAILED);
      else replica.showFailure(error, SUBMIT_FAILED);
    }
  }

  private snapshotOf(node: CanvasNode): CanvasPendingRun['snapshot'] {
    const { getState, findNode } = this.replica;
    return runSnapshot(node, getState().edges, findNode);
  }

  private sweep(): void {
    this.cancelSweep();
    if (!this.replica.isOpen()) return;
    this.cancelSweep = surroundings.after(SWEEP_INTERVAL_MS, () => this.sweep());
    if (this.replica.isStale) void this.replica.reload();
    // Repeats a layout save that has failed.
    void this.layout.flushLayout();
    const { nodes, recoveryNodeIds } = this.replica.getState();
    const nodeIds = new Set([
      ...recoveryNodeIds,
      ...nodes.filter((node) => node.active_run).map(({ id }) => id),
    ]);
    try {
      for (const nodeId of this.journal.read().keys()) nodeIds.add(nodeId);
    } catch {
      // The editor showed why when it opened, and every start shows it again.
      return;
    }
    for (const nodeId of nodeIds) {
      if (this.follower.isPolling(nodeId) || this.isSubmitting(nodeId) || !this.backoff.begin(nodeId))
        continue;
      void this.recover(nodeId).then(() => this.backoff.finish(nodeId, true));
    }
  }

  private unansweredRequest(nodeId: string): CanvasPendingRun | null {
    const entry = this.journal.read().get(nodeId);
    return entry && !entry.runId ? entry : null;
  }

  private nameRun(entry: CanvasPendingRun, runId: string): void {
    try {
      this.journal.put({ ...entry, runId });
    } catch {
      // The entry without its run id still blocks the node, and the run is followed all the same.
    }
  }

  private settle({ nodeId, request }: CanvasPendingRun): void {
    this.journal.settle(nodeId, request.client_op_id);
    this.setRecovering(nodeId, false);
  }

  private async leaveOpen(nodeId: string, notice: string): Promise<null> {
    this.setRecovering(nodeId, true);
    this.replica.showNotice(notice);
    await this.replica.load();
    return null;
  }

  private isAtWork(node: CanvasNode): boolean {
    const isBusy = isNodeBusy(node) && !this.replica.awaitingFirstRun.has(node.id);
    return isBusy || Boolean(node.active_run) || this.isSubmitting(node.id);
  }

  private isSubmitting(nodeId: string): boolean {
    return this.replica.getState().submittingNodeIds.includes(nodeId);
  }

  private async whileSubmitting<Result>(nodeId: string, step: () => Promise<Result>): Promise<Result> {
    this.setListed('submittingNodeIds', nodeId, true);
    try {
      return await step();
    } finally {
      this.setListed('submittingNodeIds', nodeId, false);
    }
  }

  private setRecovering(nodeId: string, isRecovering: boolean): void {
    this.setListed('recoveryNodeIds', nodeId, isRecovering);
  }

  private setListed(list: 'submittingNodeIds' | 'recoveryNodeIds', nodeId: string, isListed: boolean): void {
    const ids = this.replica.getState()[list];
    if (ids.includes(nodeId) === isListed) return;
    this.replica.setState({ [list]: isListed ? [...ids, nodeId] : ids.filter((id) => id !== nodeId) });
  }
}
