import type { PicturePlan } from '../drawing/PicturePlan';
import type { Account, WalletKind } from './Accounts';
import type { OwedFile } from './Files';
import type { Hundredths } from './points';

export const taskStatuses = [
  'submitted',
  'running',
  'needs_review',
  'completed',
  'failed',
  'timeout_refunded',
  'submission_unknown',
] as const;
export type TaskStatus = (typeof taskStatuses)[number];

export interface TaskOutput {
  failed: boolean;
  url: string;
}

export interface Task {
  id: string;
  route: 'v2' | 'legacy';
  owner: Account;
  wallet: WalletKind;
  /** Where it is queried, when that is not its route's `tasks`. */
  queryPrefix?: string;
  clientRequestId: string;
  modelId: string;
  /** The body it was submitted with. */
  request: Record<string, unknown>;
  /** What its entry in the account history says besides. */
  historyFields?: Record<string, unknown>;
  outputs: TaskOutput[];
  estimated: Hundredths;
  /** What remains charged after refunds. */
  charged: Hundredths;
  refunded: Hundredths;
  createdAt: number;
  updatedAt: number;
  queries: number;
  status: TaskStatus;
  /** What it will come to, and which of its outputs will fail. */
  end: { status: TaskStatus; failedOutputs: number[]; afterQueries: number | null };
  /** Set by a scenario: changes the replies about the finished task. */
  distort: ((reply: Record<string, unknown>) => Record<string, unknown>) | null;
}

export interface TaskOrder {
  id: string;
  route: Task['route'];
  clientRequestId: string;
  modelId: string;
  request: Record<string, unknown>;
  historyFields?: Task['historyFields'];
  pictures: PicturePlan[];
  /** Outputs other than pictures. */
  files?: OwedFile[];
  /** The image wallet when absent. */
  wallet?: WalletKind;
  queryPrefix?: string;
  price: Hundredths;
}

export const isOpen = ({ status }: Task): boolean =>
  status === 'submitted' || status === 'running' || status === 'needs_review';

/** The pictures it has brought so far. */
export const resultUrls = ({ status, outputs }: Task): string[] =>
  status === 'completed' ? outputs.filter(({ failed }) => !failed).map(({ url }) => url) : [];

export const queryPath = ({ route, id, queryPrefix }: Task): string =>
  `${queryPrefix ?? `/client/generation${route === 'v2' ? '-v2' : ''}/tasks`}/${encodeURIComponent(id)}`;
