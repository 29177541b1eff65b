/*
 * Checks how a queried task reply is flattened: which level wins when the outer reply and its
 * `data` share a field, and which contradictions make the reply unusable. An accepted reply must
 * give a receipt with a status. A rejected one must throw an error that carries the reply itself
 * as payload.
 */
import { expect, test } from 'vitest';
import { normalizeTaskReceipt } from './normalizeTaskReceipt';

test('task fields and points of the outer reply take precedence', () => {
  // The outer 0 replaces both spellings of the charge, so the inner chargedPoints of 3 doesn't
  // survive beside it. A charge counts as given when its key is present, even if it is zero.
  const reply = {
    code: 0,
    task_id: 't1',
    charged_points: 0,
    data: { status: 'completed', client_request_id: 'r1', chargedPoints: 3 },
  };
  expect(normalizeTaskReceipt(reply, 'query')).toEqual({
    task_id: 't1',
    client_request_id: 'r1',
    status: 'completed',
    charged_points: 0,
  });
});

test('points within a plain envelope are kept', () => {
  const data = { task_id: 't1', status: 'completed', charged_points: '0.50' };
  expect(normalizeTaskReceipt({ code: 0, data }, 'query')).toEqual(data);
});

const refunded = { status: 'timeout_refunded', terminal: true };
/**
 * The prefix `imageq_` together with this status turns on the field-by-field comparison of both
 * levels. With another prefix, differing `charged` values would pass.
 */
const lost = { task_id: 'imageq_1', status: 'submission_unknown', terminal: true };

test.each<[string, unknown, boolean]>([
  ['a running task', { status: 'processing', terminal: false }, true],
  ['a failed task that goes on', { status: 'failed', terminal: false }, false],
  ['success that is denied', { success: false, status: 'completed' }, false],
  ['a denied failure', { success: false, status: 'failed' }, true],
  ['two task ids', { task_id: 'a', data: { task_id: 'b', status: 'processing' } }, false],
  [
    'two request ids',
    { client_request_id: 'a', data: { clientRequestId: 'b', status: 'processing' } },
    false,
  ],
  ['two ends', { terminal: true, data: { terminal: false, status: 'processing' } }, false],
  ['two charges', { status: 'completed', charged_points: 1, chargedPoints: '1' }, false],
  ['a refund without charge', { ...refunded, charged_points: '0.00' }, true],
  ['a refund that charges', { ...refunded, charged_points: 0.5 }, false],
  [
    'a lost request, charged on one level only',
    { ...lost, charged: true, data: { ...lost, charged: false } },
    false,
  ],
  ['a lost request', { ...lost, data: lost }, true],
  ['an unknown state with an error text', { status: 'unknown', terminal: false, message: '出错' }, false],
  ['an unknown state', { status: 'unknown', terminal: false }, true],
])('a query answered with %s: %j is accepted: %s', (_, reply, isBelieved) => {
  const read = () => normalizeTaskReceipt(reply, 'query');
  if (isBelieved) expect(read()).toMatchObject({ status: expect.any(String) });
  else expect(read).toThrow(expect.objectContaining({ status: 200, payload: reply }));
});
