import type { CanvasRun } from '../../../contracts/canvas/CanvasDocument';
import { UserRefusal } from '../../../contracts/errors/customerMessage';
import { safeUserMessage } from '../../../contracts/errors/safeUserMessage';
import { announce } from '../../base/announce';
import { isAfterPress } from '../../base/pressSeries';
import { surroundings } from '../../base/surroundings';
import { withTimeout } from '../../base/withTimeout';
import { deliverRun, isAwaiting } from '../document/awaitedRuns';
import type { CanvasReplica } from '../document/CanvasReplica';
import { isDefiniteRefusal } from '../document/canvasProtocol';
import type { PendingRunJournal } from './PendingRunJournal';
import { isTerminalRun, isValidRun } from './runStatus';

const POLL_INTERVAL_MS = 4_000;
const SLOW_POLL_AFTER_MS = 1_200_000;
const SLOW_POLL_INTERVAL_MS = 60_000;
const QUERY_TIMEOUT_MS = 30_000;

const END_WORDS: { readonly [status in CanvasRun['status']]?: string } = {
  succeeded: '已完成',
  cancelled: '已取消',
};

const endText = ({ status, error_message: reason }: CanvasRun, title: string): string =>
  `创作画布：${title}，${END_WORDS[status] ?? safeUserMessage(reason, '生成失败')}`;

export interface KnownRun {
  nodeId: string;
  runId: string;
  /** Of its journal entry; absent for a run that was started on another computer. */
  clientOpId: string | undefined;
}

/** Polls runs whose id is known until they end, then settles their journal entry and reloads the canvas. */
export class RunFollower {
  private readonly replica: CanvasReplica;
  private readonly journal: PendingRunJournal;
  private readonly onEnded: (nodeId: string) => void;
  private readonly polls = new Map<string, { cancelTimer(): void }>();
  /** By node id: when its run was accepted, succeeded or was stopped. */
  private readonly changedAt = new Map<string, number>();

  constructor(replica: CanvasReplica, journal: PendingRunJournal, onEnded: (nodeId: string) => void) {
    this.replica = replica;
    this.journal = journal;
    this.onEnded = onEnded;
  }

  isPolling(nodeId: string): boolean {
    return this.polls.has(nodeId);
  }

  stop(nodeId: string): void {
    this.polls.get(nodeId)?.cancelTimer();
    this.polls.delete(nodeId);
  }

  stopAll(): void {
    for (const nodeId of [...this.polls.keys()]) this.stop(nodeId);
  }

  record(nodeId: string, run: CanvasRun): void {
    const known = this.replica.getState().runs[nodeId];
    const hasEnded = isTerminalRun(run);
    if (known?.run_id !== run.run_id || isTerminalRun(known) !== hasEnded) {
      const node = this.replica.findNode(nodeId);
      if (node && hasEnded) announce(endText(run, node.title));
      this.changedAt.set(nodeId, run.status === 'failed' ? 0 : surroundings.now());
    }
    this.replica.setState(({ runs }) => ({ runs: { ...runs, [nodeId]: run } }));
  }

  /** Whether the user decided on the present press before seeing what became of the node's run. */
  hasJustChanged(nodeId: string): boolean {
    return isAfterPress(this.changedAt.get(nodeId));
  }

  /** Throws unless the reply is about this very run. */
  async query(known: KnownRun): Promise<CanvasRun> {
    const { nodeId, runId } = known;
    const { apiClient, canvasId } = this.replica;
    const run = await withTimeout(QUERY_TIMEOUT_MS, apiClient.refreshCanvasRun(canvasId, runId));
    if (
      !isValidRun(run) ||
      run.run_id !== runId ||
      (run.node_id !== nodeId && !this.isAwaited(known)) ||
      (run.canvas_id ?? canvasId) !== canvasId
    )
      throw new UserRefusal('任务状态暂未同步');
    return run;
  }

  private isAwaited({ nodeId, runId }: KnownRun): boolean {
    const node = this.replica.findNode(nodeId);
    return node !== undefined && isAwaiting(node, runId);
  }

  /** Throws, and leaves the run open, when its result or the journal can't be written. */
  async finish({ nodeId, clientOpId }: KnownRun, { run_id, status, result }: CanvasRun): Promise<void> {
    await deliverRun(this.replica, run_id, status === 'succeeded' ? result : null);
    // Another editor of this canvas may have settled the entry and started the node again.
    const entry = this.journal.read().get(nodeId);
    if (clientOpId && entry?.request.client_op_id === clientOpId) this.journal.settle(nodeId, clientOpId);
    this.stop(nodeId);
    await this.replica.reload();
    this.onEnded(nodeId);
  }

  poll(known: KnownRun): void {
    const { nodeId } = known;
    const startedAt = surroundings.now();
    const poll = { cancelTimer() {} };
    const isWanted = () => this.replica.isOpen() && this.polls.get(nodeId) === poll;
    const schedule = () => {
      if (!isWanted()) return;
      const isSlow = surroundings.now() - startedAt > SLOW_POLL_AFTER_MS;
      poll.cancelTimer = surroundings.after(isSlow ? SLOW_POLL_INTERVAL_MS : POLL_INTERVAL_MS, check);
    };
    const check = async () => {
      try {
        if (!isWanted()) return;
        const run = await this.query(known);
        if (!isWanted()) return;
        this.record(nodeId, run);
        if (isTerminalRun(run)) await this.finish(known, run);
      } catch (error) {
        // The sweep finds out what has become of a run that the service doesn't know.
        if (isDefiniteRefusal(error)) return this.stop(nodeId);
        // Otherwise the next check repeats the query or the settlement.
      }
      schedule();
    };
    this.stop(nodeId);
    if (this.replica.isOpen()) this.polls.set(nodeId, poll);
    schedule();
  }
}
