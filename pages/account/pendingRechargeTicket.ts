import { recordText } from '../../contracts/values/fieldText';
import type { Wallet } from '../../contracts/values/points';
import { record } from '../../contracts/values/records';
import { type AccountScope, scopedStorageKey } from '../base/accountScope';
import { readStoredJson } from '../base/readStoredJson';
import { surroundings } from '../base/surroundings';
import { isWritten } from '../base/writeIfRoom';

/** A recharge from the opening of its payment dialog. Once submitted, it is stored for the ticket centre. */
export interface PendingRechargeTicketNotice {
  ticketId: string;
  requestId: string;
  packageId: string;
  walletType: Wallet | undefined;
  packageName: string;
  message: string;
  createdAt: string;
  paymentQrUrl: string;
  paymentUrl: string;
  paymentAccount: string;
  paymentAmount: string;
}

/** What the ticket centre needs of it. */
export type RechargeBannerNotice = Pick<PendingRechargeTicketNotice, 'ticketId' | 'requestId' | 'message'>;

export const RECHARGE_REQUEST_FIELDS = [
  'request_id',
  'requestId',
  'recharge_request_id',
  'rechargeRequestId',
  'order_id',
  'orderId',
];

const storageKey = (scope?: AccountScope) => scopedStorageKey('orvx:pendingRechargeTicket', scope);

/** `scope` is the account that submitted it, which may have signed out by now. */
export function rememberPendingRechargeTicket(
  notice: PendingRechargeTicketNotice,
  scope: AccountScope,
): void {
  isWritten(storageKey(scope), JSON.stringify(notice), surroundings.windowStorage);
}

export function readPendingRechargeTicket(): RechargeBannerNotice | null {
  const stored = record(readStoredJson(storageKey(), surroundings.windowStorage));
  const text = (name: string) => recordText(stored, [name]);
  return stored && { ticketId: text('ticketId'), requestId: text('requestId'), message: text('message') };
}

export const clearPendingRechargeTicket = (): void => surroundings.windowStorage.removeItem(storageKey());
