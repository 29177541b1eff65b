import { bothCases, firstFieldText, firstPresentValue } from '../../../contracts/values/fieldText';
import type { PlainRecord } from '../../../contracts/values/records';

export interface RechargePayment {
  paymentQrUrl: string;
  paymentUrl: string;
  paymentAccount: string;
  paymentAmount: string;
  paymentMessage: string;
}

const PAYMENT = bothCases('payment', 'payment_info', 'pay', 'pay_info', 'recharge_payment');
const QR = bothCases('qr', 'qrcode', 'qr_code');
const QR_URL = bothCases('qr_url', 'qrcode_url', 'qr_code_url', 'payment_qr_url', 'pay_qr_url');
const IMAGE = bothCases('image', 'image_url');
const LINK = bothCases('payment_url', 'pay_url');
const ACCOUNT = bothCases(
  'account',
  'account_name',
  'payee',
  'payee_name',
  'receiver',
  'receiver_name',
  'wechat',
  'alipay',
  'payment_account',
);
const AMOUNT = bothCases('amount', 'amount_text', 'amount_label', 'price', 'price_text');
const INSTRUCTION = bothCases('next_action', 'instruction', 'instructions');

/** How to pay for a package: from its payment record, else from the package itself. */
export function parseRechargePayment(record: PlainRecord): RechargePayment {
  const payment = firstPresentValue(record, PAYMENT);
  const qr = firstPresentValue(payment, QR);
  return {
    paymentQrUrl:
      firstFieldText(payment, [...QR_URL, ...IMAGE]) ||
      firstFieldText(qr, ['url', ...IMAGE, 'qr_url', 'qrUrl']) ||
      firstFieldText(record, QR_URL),
    paymentUrl: firstFieldText(payment, [...LINK, 'url']) || firstFieldText(record, LINK),
    paymentAccount: firstFieldText(payment, ACCOUNT) || firstFieldText(record, ACCOUNT),
    paymentAmount: firstFieldText(payment, AMOUNT) || firstFieldText(record, AMOUNT),
    paymentMessage:
      firstFieldText(payment, ['message', ...INSTRUCTION]) ||
      firstFieldText(record, ['payment_message', 'paymentMessage', ...INSTRUCTION]),
  };
}
