/*
 * Serves the recharge part of the client API: the package list, the upload of a payment proof, the
 * purchase request, and a payment page with its QR code. The list and the purchase request read
 * the same offers of the state, so a package that cannot be purchased is still listed but refused
 * on request. The purchase request is a check of the package alone and changes no state.
 */
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { alreadySent, type Route, type SignedInCall } from '../http/Call';
import { text } from '../http/read';
import { Refusal } from '../http/refusals';
import { projectRoot } from '../projectRoot';
import { takeMultipart } from '../routes/uploads';
import { findOffer, offersOf } from './rechargePackages';

const PAYMENT_PAGE = '/recharge/pay';
/** A QR code of the payment page's address. */
const PAYMENT_CODE = '/recharge/payment-code.png';

/**
 * Works on spread copies, so the stored offers never gain these fields. Array positions become
 * `sort_order`, counted from 0 for the groups and again inside each group.
 */
function listPackages({ state }: SignedInCall) {
  const { origin } = state;
  const payment = {
    qr_url: origin + PAYMENT_CODE,
    payment_url: origin + PAYMENT_PAGE,
    account: '练习收款账户（无需真实付款）',
  };
  return {
    success: true,
    recharge_notice: '练习服务不收款：任意图片都可以当作付款截图。',
    support_qq: '00000000',
    support_wechat: 'orvanta_practice',
    groups: offersOf(state).map((group, position) => ({
      ...group,
      sort_order: position,
      packages: group.packages.map((entry, order) => ({
        ...entry,
        sort_order: order,
        payment: { ...payment, amount: entry.amount },
      })),
    })),
  };
}

export const rechargeRoutes: Route[] = [
  { method: 'GET', path: '/client/recharge/packages', form: 'wrappable', handle: listPackages },
  { method: 'POST', path: '/client/recharge/proof', form: 'wrappable', handle: takeMultipart },
  {
    method: 'POST',
    path: '/client/recharge/requests',
    form: 'wrappable',
    handle({ state, body }: SignedInCall) {
      // An unknown id gives undefined here and is refused just like a package that is not on sale.
      if (!findOffer(state, text(body.package_id))?.can_purchase)
        throw new Refusal('unknownRecord', 'package');
      return { success: true };
    },
  },
  {
    method: 'GET',
    path: PAYMENT_CODE,
    form: 'bare',
    open: true,
    async handle({ reply }) {
      reply.type('image/png').send(await readFile(join(projectRoot(), 'service/account/payment-code.png')));
      return alreadySent;
    },
  },
  {
    method: 'GET',
    path: PAYMENT_PAGE,
    form: 'bare',
    open: true,
    handle({ reply }) {
      reply.type('text/plain; charset=utf-8').send('这里是练习服务，不需要付款。');
      return alreadySent;
    },
  },
];
