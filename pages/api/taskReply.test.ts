/*
 * Pins down how replies about tasks are read, mostly in tables that pair a reply with the value
 * expected from it. The rows fix which field wins when several are present, such as an outer or an
 * inner id, or a status beside a failure message. The last table varies one complete receipt,
 * since a false match would end polling for a task that may still finish.
 */
import { expect, test } from 'vitest';
import {
  isSubmissionUnknownReceipt,
  numericFromResponse,
  objectRecordsFromPayload,
  pointFromResponse,
  resultUrlsFromResponse,
  taskIdFromResponse,
  taskProgressFromResponse,
  taskStatusFromResponse,
} from './taskReply';

// An inner `id` outranks an outer `taskId`, yet an outer `task_id` outranks both.
test.each<[unknown, string]>([
  [{ task_id: 'a', data: { task_id: 'b' } }, 'a'],
  [{ data: { id: 7 } }, '7'],
  [{ taskId: 'c', data: { id: 'd' } }, 'd'],
  [{ taskId: 'c' }, 'c'],
  ['x', ''],
])('the task of %j is "%s"', (reply, id) => {
  expect(taskIdFromResponse(reply)).toBe(id);
});

// A known status stands even beside a message that sounds like failure. `odd` is unknown, so the
// code 500 or the message turns it into a failure; alone, it is returned as it is.
test.each<[unknown, string]>([
  [{ status: 'processing', message: '生成失败' }, 'processing'],
  [{ status: 'needs_review', message: '上游回执异常，正在核对' }, 'needs_review'],
  [{ data: { status: 'odd', status_code: 500 } }, '生成失败'],
  [{ status: 'odd', message: '系统繁忙' }, '生成失败'],
  [{ status: 'odd' }, 'odd'],
  [{}, '生成中'],
])('the state of %j is "%s"', (reply, status) => {
  expect(taskStatusFromResponse(reply)).toBe(status);
});

test('0 is an amount, a blank is not', () => {
  expect(pointFromResponse({ charged_points: 0 }, ['charged_points'])).toBe('0');
  expect(pointFromResponse({ charged_points: '' }, ['charged_points'])).toBe('');
  expect(numericFromResponse({ points: 'many' }, ['points'])).toBeUndefined();
  expect(taskProgressFromResponse({ data: { percent: '40' } })).toBe(40);
  expect(taskProgressFromResponse({})).toBeUndefined();
});

test('finds the record list in any envelope', () => {
  expect(objectRecordsFromPayload({ items: [{ a: 1 }, 2, [3]], data: {} }, ['items'])).toEqual([{ a: 1 }]);
  expect(objectRecordsFromPayload([{ a: 1 }, null], ['items'])).toEqual([{ a: 1 }]);
});

// The empty `result_urls` is passed over; in `image_urls` the repeat, `x` and the object drop out.
// Once `data` is a record, the outer `url` isn't read.
test.each<[unknown, string[]]>([
  [
    { result_urls: [], image_urls: ['https://a/1', 'https://a/1', 'x', { url: 'https://a/2' }] },
    ['https://a/1'],
  ],
  [{ data: { result: { resultUrl: 'https://a/1' } }, url: 'https://a/2' }, ['https://a/1']],
  [{ output_url: 'HTTPS://a/1' }, ['HTTPS://a/1']],
  [{ url: 'file:///1' }, []],
])('the results of %j are %j', (reply, urls) => {
  expect(resultUrlsFromResponse(reply)).toEqual(urls);
});

const lost = {
  task_id: 'imageq_1',
  client_request_id: 'r1',
  status: 'submission_unknown',
  terminal: true,
  requires_support: true,
  can_resubmit: false,
};

// A key set to `undefined` still counts as present, so in the second row the outer `terminal`
// contradicts the one in `data`.
test.each<[string, unknown, boolean]>([
  ['complete', lost, true],
  ['spread over both levels', { ...lost, terminal: undefined, data: { terminal: true } }, false],
  ['complete within data', { data: lost }, true],
  ['with a word for a flag', { ...lost, terminal: 'true' }, false],
  ['about two requests', { ...lost, data: { client_request_id: 'r2' } }, false],
])('a lost request, %s', (_, reply, isFinal) => {
  expect(isSubmissionUnknownReceipt(reply, 'imageq_1', 'r1')).toBe(isFinal);
  expect(isSubmissionUnknownReceipt(reply, 'image_1', 'r1')).toBe(false);
});
