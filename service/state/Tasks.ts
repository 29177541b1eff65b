import { Refusal } from '../http/refusals';
import type { Account, Accounts } from './Accounts';
import type { Clock } from './Clock';
import type { Files } from './Files';
import type { Submissions } from './Submissions';
import { isOpen, type Task, type TaskOrder, type TaskStatus } from './Task';

/** How long a task takes when a person is watching. */
const slowTaskMs = 5000;

interface TaskParts {
  accounts: Accounts;
  clock: Clock;
  files: Files;
  submissions: Submissions;
  slow: boolean;
}

export class Tasks {
  private readonly byId = new Map<string, Task>();
  private readonly parts: TaskParts;

  constructor(parts: TaskParts) {
    this.parts = parts;
  }

  /** Charges and stores a new task in one step: nothing waits in here, so no other request comes between. */
  accept(owner: Account, order: TaskOrder): Task {
    const { accounts, clock, files, submissions } = this.parts;
    const { pictures, files: others = [], price, wallet = 'image', ...identity } = order;
    accounts.spend(owner, wallet, price);
    const now = clock.now();
    const urls = [
      ...pictures.map((plan) => files.promise(owner, plan, order.request)),
      ...others.map((file) => files.promiseFile(owner, file)),
    ];
    const task: Task = {
      ...identity,
      owner,
      wallet,
      outputs: urls.map((url) => ({ failed: false, url })),
      estimated: price,
      charged: price,
      refunded: 0,
      createdAt: now,
      updatedAt: now,
      queries: 0,
      status: 'submitted',
      end: { status: 'completed', failedOutputs: [], afterQueries: null },
      distort: null,
    };
    this.byId.set(task.id, task);
    submissions.accept(owner, task, order.request);
    return task;
  }

  /** Another account's tasks look unknown. */
  find(owner: Account, id: string): Task {
    const task = this.byId.get(id);
    if (task?.owner !== owner) throw new Refusal('unknownRecord', `no task ${id}`);
    return task;
  }

  findAny(id: string): Task | undefined {
    return this.byId.get(id);
  }

  /** Newest first. A main account also sees what its sub-accounts made. */
  seenBy(account: Account): Task[] {
    for (const task of this.byId.values()) if (this.isOver(task)) this.finish(task, task.end.status);
    return [...this.byId.values()]
      .filter(({ owner }) => owner === account || owner.billedTo === account.id)
      .reverse();
  }

  /** A query moves a task on: running at the first, finished at the second, or after its time. */
  query(task: Task): void {
    if (!isOpen(task) || task.status === 'needs_review') return;
    task.queries += 1;
    if (this.isOver(task)) this.finish(task, task.end.status);
    else task.status = 'running';
  }

  private isOver(task: Task): boolean {
    if (!isOpen(task) || task.status === 'needs_review') return false;
    const { afterQueries } = task.end;
    if (afterQueries === null && this.parts.slow) {
      return this.parts.clock.now() - task.createdAt >= slowTaskMs;
    }
    return task.queries >= (afterQueries ?? 2);
  }

  /** Gives a task its end and returns the points of everything it did not bring. */
  finish(task: Task, status: TaskStatus): void {
    const { accounts, clock, submissions } = this.parts;
    task.status = status;
    task.updatedAt = clock.now();
    if (isOpen(task)) return;
    for (const index of task.end.failedOutputs) {
      const output = task.outputs[index];
      if (output) output.failed = true;
    }
    // A task without outputs, such as an analysis, delivers its reply.
    const { length } = task.outputs;
    const share = length === 0 ? 1 : task.outputs.filter(({ failed }) => !failed).length / length;
    if (share === 0 && status === 'completed') task.status = 'failed';
    const refund = task.charged - (task.status === 'completed' ? Math.round(task.estimated * share) : 0);
    if (refund <= 0) return;
    task.charged -= refund;
    task.refunded += refund;
    accounts.refund(task.owner, task.wallet, refund);
    submissions.find(task.owner, task.clientRequestId)?.refunds.push(refund);
  }
}
