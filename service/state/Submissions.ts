import { isRecord } from '../http/read';
import type { Account } from './Accounts';
import type { Hundredths } from './points';
import type { Task } from './Task';

/** What has become of one client request id of one account. */
export interface Submission {
  clientRequestId: string;
  task: Task | null;
  /** The accepted body, or the refused one. */
  body: Record<string, unknown>;
  accepted: number;
  refused: boolean;
  bodyDiffers: boolean;
  charges: Hundredths[];
  refunds: Hundredths[];
}

/** A client request id names one submission for ever. */
export class Submissions {
  private readonly byKey = new Map<string, Submission>();

  find(account: Account, clientRequestId: string): Submission | undefined {
    return this.byKey.get(key(account, clientRequestId));
  }

  /** Of whichever account; for the tests that read it. */
  findAny(clientRequestId: string): Submission | undefined {
    return [...this.byKey.values()].find((submission) => submission.clientRequestId === clientRequestId);
  }

  /** The task that an earlier copy of this request was given, and whether that copy asked for something else. */
  earlierCopy(account: Account, clientRequestId: string, body: Record<string, unknown>) {
    const earlier = this.find(account, clientRequestId);
    if (!earlier?.task) return null;
    const differs = bodyKey(earlier.body) !== bodyKey(body);
    earlier.bodyDiffers ||= differs;
    return { task: earlier.task, differs };
  }

  accept(account: Account, task: Task, body: Record<string, unknown>): void {
    this.byKey.set(key(account, task.clientRequestId), {
      ...this.start(task.clientRequestId, body),
      task,
      accepted: 1,
      charges: [task.charged],
    });
  }

  refuse(account: Account, clientRequestId: string, body: Record<string, unknown>): void {
    if (this.find(account, clientRequestId)?.task) return;
    this.byKey.set(key(account, clientRequestId), { ...this.start(clientRequestId, body), refused: true });
  }

  private start(clientRequestId: string, body: Record<string, unknown>): Submission {
    return {
      clientRequestId,
      body,
      task: null,
      accepted: 0,
      refused: false,
      bodyDiffers: false,
      charges: [],
      refunds: [],
    };
  }
}

const key = (account: Account, clientRequestId: string) => `${account.id}/${clientRequestId}`;

/** A text that two bodies share when they ask for the same, whatever the order of their keys. */
export function bodyKey({
  client_request_id: _id,
  quote_fingerprint: _quote,
  ...body
}: Record<string, unknown>) {
  return JSON.stringify(body, (_name, value) =>
    isRecord(value) ? Object.fromEntries(Object.entries(value).sort(([a], [b]) => (a < b ? -1 : 1))) : value,
  );
}
