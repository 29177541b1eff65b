import { expect, test, vi } from 'vitest';
import type { ApiClient } from '../../api/ApiClient';
import { groupsOfWallet, selectedPackage } from './packageChoice';
import { parseRechargePackages, type RechargePackage } from './parseRechargePackages';
import { Recharge } from './Recharge';

const groupsOf = (...packages: object[]) => parseRechargePackages({ data: { groups: [{}, { packages }] } });
const offerOf = (record: object) => groupsOf(record)[0]?.packages[0] as RechargePackage;

test.each([
  [
    { id: 'a', valid_days: 30, points: '300 点' },
    { walletType: 'image', validityText: '30 天', pointsText: '300 点', canPurchaseFlag: true },
  ],
  [
    { id: 'a', canPurchase: 'No' },
    { canPurchaseFlag: false, unavailableText: '该套餐暂不可购买' },
  ],
  [{ name: '没有编号' }, { canPurchaseFlag: false }],
  [
    { price: 9, payeeName: '店', payInfo: { qrCode: { imageUrl: 'q' }, url: 'u' } },
    { paymentQrUrl: 'q', paymentUrl: 'u', paymentAccount: '店', paymentAmount: '9' },
  ],
])('reads the package %o', (record, offer) => expect(offerOf(record)).toMatchObject(offer));

test('a wallet shows its own packages in order and starts on a promoted one that is on sale', () => {
  const all = groupsOf(
    { id: 'a', sort_order: 2, recommend: 1 },
    { id: 'b', primary: true, enabled: false },
    { id: 'c', sort_order: 1 },
    { id: 'd', wallet_type: 'points' },
  );
  const groups = groupsOfWallet(all, 'image');
  expect(groups.flatMap(({ packages }) => packages.map(({ packageId }) => packageId))).toEqual([
    'b',
    'c',
    'a',
  ]);
  expect([null, 'b', 'd'].map((id) => selectedPackage(groups, id)?.packageId)).toEqual(['a', 'b', 'a']);
  expect(groupsOfWallet(all, 'video')).toEqual([]);
});

function payingFor(reply: object) {
  const createTicket = vi.fn(async () => reply);
  const client = { createTicket, uploadRechargeProof: async () => ({ url: 'https://files.test/1.png' }) };
  const recharge = new Recharge(client as unknown as ApiClient);
  recharge.openPayment(offerOf({ id: 'a' }));
  recharge.chooseProofs([new File(['x'], '1.png')]);
  return { recharge, createTicket };
}

test('a refused ticket keeps the screenshots, and a double click sends one', async () => {
  const { recharge, createTicket } = payingFor({ success: false, message: '套餐已下架' });
  await Promise.all([recharge.submitPaymentProof(), recharge.submitPaymentProof()]);
  expect(createTicket).toHaveBeenCalledOnce();
  expect(recharge.getState().payment).toMatchObject({
    step: 'awaitingProof',
    files: [{ name: '1.png' }],
    message: { text: '套餐已下架', tone: 'error' },
  });
});

test('a late reply does not mark another package as submitted', async () => {
  vi.stubGlobal('sessionStorage', { setItem: () => {} });
  const { recharge } = payingFor({ work_order: { ticket_no: 'T1' } });
  const submitting = recharge.submitPaymentProof();
  recharge.openPayment(offerOf({ id: 'b' }));
  await submitting;
  vi.unstubAllGlobals();
  expect(recharge.getState()).toMatchObject({
    payment: { step: 'awaitingProof', ticket: { packageId: 'b', ticketId: '' } },
    sideMessage: { text: expect.stringContaining('T1') },
  });
});
