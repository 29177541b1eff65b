import { afterEach, expect, test, vi } from 'vitest';
import { transportError } from '../../../contracts/errors/transportError';
import type { ApiClient } from '../../api/ApiClient';
import { openTestPage } from '../../api/testing/openTestPage';
import { enterSurroundings } from '../../base/surroundings';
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

afterEach(() => enterSurroundings());

/** Someone who has paid for package "a" and chosen the screenshot. */
async function payingFor(createTicket: () => Promise<unknown>) {
  const { storage } = openTestPage();
  const offer = { id: 'a', price: 99, qr_url: 'old' };
  const tickets: object[] = [];
  const client = {
    createTicket: vi.fn(createTicket),
    listTickets: async () => ({ tickets }),
    uploadRechargeProof: async () => ({ url: 'https://files.test/1.png' }),
    fetchRechargePackages: async () => ({ groups: [{ packages: [offer, { id: 'b' }] }] }),
  };
  const recharge = new Recharge(client as unknown as ApiClient);
  await recharge.openPayment(offerOf(offer));
  recharge.chooseProofs([new File(['x'], '1.png')]);
  const restart = () => {
    openTestPage(storage);
    return new Recharge(client as unknown as ApiClient);
  };
  return { recharge, offer, tickets, restart, ...client };
}

test('a refused ticket keeps the screenshots, and a double click sends one', async () => {
  const { recharge, createTicket } = await payingFor(async () => ({ success: false, message: '套餐已下架' }));
  await Promise.all([recharge.submitPaymentProof(), recharge.submitPaymentProof()]);
  expect(createTicket).toHaveBeenCalledOnce();
  expect(recharge.getState().payment).toMatchObject({
    step: 'awaitingProof',
    files: [{ name: '1.png' }],
    message: { text: '套餐已下架', tone: 'error' },
  });
});

test('a late reply does not mark another package as submitted', async () => {
  const { recharge } = await payingFor(async () => ({ work_order: { ticket_no: 'T1' } }));
  const submitting = recharge.submitPaymentProof();
  await recharge.openPayment(offerOf({ id: 'b' }));
  await submitting;
  expect(recharge.getState()).toMatchObject({
    payment: { step: 'awaitingProof', ticket: { packageId: 'b', ticketId: '' } },
    sideMessage: { text: expect.stringContaining('T1') },
  });
});

test('a screenshot that is being submitted pays once, also when its dialog was closed and opened again', async () => {
  const { recharge, offer, createTicket } = await payingFor(async () => ({ ticket_id: 'T1' }));
  const files = [...(recharge.getState().payment?.files ?? [])];
  const submitting = recharge.submitPaymentProof();
  recharge.closePayment();
  await recharge.openPayment(offerOf(offer));
  recharge.chooseProofs(files);
  await Promise.all([submitting, recharge.submitPaymentProof()]);
  expect(createTicket).toHaveBeenCalledOnce();
  expect(recharge.getState().payment).toMatchObject({ step: 'submitted', ticket: { ticketId: 'T1' } });
});

test('a ticket that fails after its dialog was closed is still reported when the user comes back to the page', async () => {
  const { recharge } = await payingFor(async () => Promise.reject(transportError('network_error')));
  const submitting = recharge.submitPaymentProof();
  recharge.closePayment();
  await submitting;
  const { sideMessage } = recharge.getState();
  expect(sideMessage.tone).toBe('error');
  await recharge.loadRechargePackages();
  expect(recharge.getState().sideMessage).toBe(sideMessage);
});

test.each([
  ['arrived', 1],
  ['was lost too', 2],
])('after a lost reply, a ticket that %s is sent %i times', async (outcome, times) => {
  const { recharge, createTicket, tickets } = await payingFor(async () => ({ ticket_id: 'T2' }));
  const title = '充值申请：未命名套餐';
  tickets.push({ id: 'T1', title });
  createTicket.mockImplementationOnce(async () => {
    if (outcome === 'arrived') tickets.unshift({ id: 'T2', title });
    throw transportError('network_error');
  });
  await recharge.submitPaymentProof();
  expect(recharge.getState().payment?.step).toBe('awaitingProof');
  await recharge.submitPaymentProof();
  expect(createTicket).toHaveBeenCalledTimes(times);
  expect(recharge.getState().payment).toMatchObject({ step: 'submitted', ticket: { ticketId: 'T2' } });
});

test('after a lost reply and a restart, each payment for a package still has one ticket', async () => {
  const { recharge, offer, createTicket, tickets, restart } = await payingFor(async () => {
    tickets.unshift({ id: `T${tickets.length + 1}`, title: '充值申请：未命名套餐' });
    if (tickets.length === 1) throw transportError('network_error');
    return tickets[0];
  });
  const [first] = recharge.getState().payment?.files ?? [];
  await recharge.submitPaymentProof();
  const restarted = restart();
  for (const [file, ticketId] of [
    [new File(['y'], '2.png'), 'T2'],
    [first as File, 'T1'],
  ] as const) {
    await restarted.openPayment(offerOf(offer));
    restarted.chooseProofs([file]);
    await restarted.submitPaymentProof();
    expect(restarted.getState().payment).toMatchObject({ step: 'submitted', ticket: { ticketId } });
  }
  expect(createTicket).toHaveBeenCalledTimes(2);
});

test('a changed price is shown before it can be paid', async () => {
  const { recharge, offer } = await payingFor(async () => ({}));
  const shown = () => recharge.getState().payment?.ticket;
  Object.assign(offer, { price: 129, qr_url: 'new' });
  await recharge.loadRechargePackages();
  expect(shown()).toMatchObject({ paymentAmount: '99', paymentQrUrl: 'old' });
  // Without a screenshot nobody has paid yet.
  recharge.chooseProofs([]);
  await recharge.loadRechargePackages();
  expect(shown()).toMatchObject({ paymentAmount: '129', paymentQrUrl: 'new' });

  recharge.closePayment();
  await recharge.openPayment(offerOf({ id: 'a', price: 99 }));
  expect(recharge.getState()).toMatchObject({ payment: null, sideMessage: { tone: 'warning' } });
  await recharge.openPayment(offerOf({ id: 'a', price: 129 }));
  expect(shown()).toMatchObject({ paymentAmount: '129' });
});

test('packages that failed to load are not called none', async () => {
  openTestPage();
  const fetchRechargePackages = async () => Promise.reject(transportError('network_error'));
  const recharge = new Recharge({ fetchRechargePackages } as unknown as ApiClient);
  expect(await recharge.loadRechargePackages()).toBe(false);
  expect(recharge.getState()).toMatchObject({ loading: false, failed: true });
});
