/*
 * Remembers the pose assets, preparations, confirmations and rejected request ids of each account.
 * Callers get that record through poseState and change its maps and set in place, so nothing has
 * to be written back. The two helpers stand apart from it: digestOf makes repeatable keys, and
 * pageOf cuts lists for paged replies.
 */
import { createHash } from 'node:crypto';
import { whole } from '../http/read';
import type { Account } from '../state/Accounts';
import type { Hundredths } from '../state/points';
import { subjectState } from '../state/subjectState';

export interface PoseAsset {
  assetId: string;
  kind: string;
  sha256: string;
  url: string;
  /** The receipt of its confirmed mannequin. */
  conditionReceiptId?: string;
}

export interface Preparation {
  preparationId: string;
  clientRequestId: string;
  asset: PoseAsset;
  queries: number;
  fails: boolean;
}

export interface Confirmation {
  clientRequestId: string;
  preparation: Preparation;
  conditionReceiptId: string;
  charged: Hundredths;
}

const newAccountState = () => ({
  /** By asset id. */
  assets: new Map<string, PoseAsset>(),
  /** These three by client request id. */
  preparations: new Map<string, Preparation>(),
  confirmations: new Map<string, Confirmation>(),
  precheckRejected: new Set<string>(),
});

const byAccount = subjectState(() => new Map<Account, ReturnType<typeof newAccountState>>());

/** What an account owns; another account's ids look unknown. */
export function poseState({ state, account }: { state: Parameters<typeof byAccount>[0]; account: Account }) {
  // A first call stores the empty record it made, so that what the caller puts in is found by the
  // next call.
  const own = byAccount(state).get(account) ?? newAccountState();
  byAccount(state).set(account, own);
  return own;
}

/** 32 hexadecimal digits that follow from the parts. */
export const digestOf = (...parts: unknown[]): string =>
  createHash('sha256').update(JSON.stringify(parts)).digest('hex').slice(0, 32);

export function pageOf<Item>(items: Item[], query: Record<string, string>, pageSize: number) {
  // The cursor is an offset into the list. With 45 items and a page size of 20, cursor 20 gives
  // items 20 to 39 and next cursor "40"; cursor 40 gives the last five and null.
  const start = whole(query.cursor, 0, 0, items.length);
  const end = start + whole(query.limit, pageSize, 1, pageSize);
  return { items: items.slice(start, end), nextCursor: end < items.length ? String(end) : null };
}
