import { firstFieldText, firstPresentValue } from '../../../contracts/values/fieldText';
import { asPlainObject } from '../../../contracts/values/records';
import type { Ticket } from '../../api/calls/supportCalls';
import { nestedRecord } from '../../api/taskReply';
import { type PendingRechargeTicketNotice, RECHARGE_REQUEST_FIELDS } from '../pendingRechargeTicket';
import type { RechargePackage } from './parseRechargePackages';

export const RECHARGE_SUBMITTED = '充值工单已提交，请等待管理员核对入账。';

export const draftRechargeTicket = (offer: RechargePackage): PendingRechargeTicketNotice => ({
  ticketId: '',
  requestId: '',
  packageId: offer.packageId,
  walletType: offer.walletType,
  packageName: offer.displayName,
  message: offer.paymentMessage || '请先扫码付款，上传付款截图后才会提交充值工单。',
  createdAt: new Date().toISOString(),
  paymentQrUrl: offer.paymentQrUrl,
  paymentUrl: offer.paymentUrl,
  paymentAccount: offer.paymentAccount,
  paymentAmount: offer.paymentAmount || offer.amountText,
});

export function rechargeTicketBody(draft: PendingRechargeTicketNotice, proofUrls: string[]): Ticket {
  const lines = [
    '用户已扫码付款并上传付款截图，请管理员核对入账。',
    `套餐编号：${draft.packageId}`,
    `套餐名称：${draft.packageName}`,
    draft.paymentAmount && `付款金额：${draft.paymentAmount}`,
    draft.paymentAccount && `收款信息：${draft.paymentAccount}`,
  ];
  return {
    type: 'recharge',
    title: `充值申请：${draft.packageName}`,
    package_id: draft.packageId,
    content: lines.filter(Boolean).join('\n'),
    proof_urls: proofUrls,
    attachments: proofUrls,
  };
}

/** Throws when the reply says that no ticket was created. */
export function rechargeTicketFromReply(
  reply: unknown,
  draft: PendingRechargeTicketNotice,
): PendingRechargeTicketNotice {
  const data = nestedRecord(reply, 'data');
  const fields = Object.keys(data).length > 0 ? data : asPlainObject(reply);
  if (fields.success === false) {
    throw new Error(
      firstFieldText(fields, ['message', 'detail', 'error_message', 'error']) || '充值工单提交失败。',
    );
  }
  const ticket = firstPresentValue(fields, [
    'ticket',
    'ticket_info',
    'ticketInfo',
    'work_order',
    'workOrder',
  ]);
  const read = (names: readonly string[]) => firstFieldText(fields, names) || firstFieldText(ticket, names);
  return {
    ...draft,
    ticketId: read(['ticket_id', 'ticketId', 'ticket_no', 'ticketNo', 'work_order_id', 'workOrderId', 'id']),
    requestId: read(RECHARGE_REQUEST_FIELDS),
    message: firstFieldText(fields, ['message', 'detail']) || RECHARGE_SUBMITTED,
    createdAt: new Date().toISOString(),
  };
}
