// @vitest-environment happy-dom
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, onTestFinished, test, vi } from 'vitest';
import { PaymentDialog } from './PaymentDialog';
import type { Recharge } from './Recharge';

vi.hoisted(() =>
  Object.assign(globalThis, {
    IS_REACT_ACT_ENVIRONMENT: true,
    orvanta: { apiBaseUrl: 'https://service.test/api' },
  }),
);

test('the payment code may have a relative address, and is asked for again after it could not be loaded', () => {
  const ticket = { paymentQrUrl: '/static/pay.png' };
  const payment = { step: 'awaitingProof', ticket, files: [], message: { text: '' } };
  const root = createRoot(document.createElement('div'));
  onTestFinished(() => act(() => root.unmount()));
  const props = { recharge: {} as Recharge, payment: payment as never, onOpenTickets() {} };
  act(() => root.render(<PaymentDialog {...props} />));
  const code = () => document.querySelector('img');
  expect(code()?.src).toBe('https://service.test/static/pay.png');
  act(() => void code()?.dispatchEvent(new Event('error')));
  expect(code()).toBe(null);
  expect(document.body.textContent).toContain('付款二维码加载失败');
  act(() => void window.dispatchEvent(new Event('focus')));
  expect(code()).not.toBe(null);
});
