/*
 * Pins down how failures are classified after a submission or during polling. Errors are built
 * directly or caught from the real transport helpers, then handed to the classifiers, so the tests
 * also cover how the two modules fit together. The last table checks the status words that the
 * service uses for a task.
 */
import { expect, test } from 'vitest';
import { ApiRequestError } from './ApiRequestError';
import { isTaskDone, isTaskFailed } from './taskStatusWords';
import { assertNoRelayFailure, parseJsonBody, transportError } from './transportError';
import {
  isTransientRequestError,
  isUnknownSubmitOutcome,
  taskQueryInterruptedMessage,
} from './unknownOutcome';

const failure = (status: number, payload: unknown = {}) => new ApiRequestError(status, payload, '失败');
/**
 * Gives back the thrown error as a value, so that a table row can hold it. An action that doesn't
 * throw yields its result instead, and the row then tests that.
 */
const thrownBy = (action: () => unknown): unknown => {
  try {
    return action();
  } catch (error) {
    return error;
  }
};

// Once a request may have been sent, only a plain refusal proves that nothing is charged.
test.each<[string, unknown, boolean]>([
  ['no answer', transportError('network_error'), true],
  ['time is over', transportError('request_timeout'), true],
  ['the service broke', failure(503), true],
  ['408', failure(408), true],
  ['an unreadable answer', thrownBy(() => parseJsonBody('<html>', 200)), true],
  ['an accepted reply that fails its check', failure(200, { success: true, task_id: 't1' }), true],
  ['200 without a word on the charge', failure(200, { message: '系统错误' }), true],
  ['allowed false, charge not denied', failure(200, { allowed: false }), true],
  [
    'an error text beside a task',
    thrownBy(() => assertNoRelayFailure({ data: { taskId: 't1' }, msg: '系统错误' })),
    true,
  ],
  ['a refusal that names a task', failure(400, { detail: 'x', task_id: 't1' }), true],
  ['a refusal of another request', failure(400, { detail: 'x', client_request_id: 'r2' }), true],
  ['a refusal that names this request', failure(400, { detail: 'x', client_request_id: 'r1' }), false],
  ["a gateway's own JSON", failure(403, { message: 'Forbidden' }), true],
  ['an envelope that says "try later"', failure(200, { code: 429 }), true],
  ['a plain refusal', failure(200, { allowed: false, charged: false }), false],
  ['the same within data', failure(200, { data: { allowed: false, charged: false } }), false],
  ['a refusing envelope', failure(200, { code: '402', message: '余额不足' }), false],
  ['a redirect', failure(302), true],
  ['a bare 425', failure(425), true],
  ['a bare 429', failure(429, { detail: '请求过于频繁' }), true],
  ["the service's own 429", failure(429, { allowed: false, charged: false }), false],
  ['404 without a word', failure(404), true],
  ['422', failure(422, { detail: 'x' }), false],
  ['a list of invalid fields', failure(422, { detail: [{ loc: ['body', 'prompt'], msg: 'x' }] }), false],
  ['an error of the page itself', new Error('x'), false],
])('a submission ended by %s may be charged: %j -> %s', (_, error, unknown) => {
  // 'r1' is this request's id, so a refusal that names 'r2' settles nothing. An envelope with code
  // 429 is a refusal but not a final one, so it stays unknown; the service's own 429 is settled
  // because it denies both acceptance and charge.
  expect(isUnknownSubmitOutcome(error, true, 'r1')).toBe(unknown);
  // Before sending, the same errors are known not to be charged. This holds for the whole table
  // because no row carries the explicit outcome code, which is checked before the flag.
  expect(isUnknownSubmitOutcome(error, false, 'r1')).toBe(false);
});

test('the service can report an unknown outcome explicitly', () => {
  // The empty error_code has to fall through to code, which `||` does and `??` would not.
  const payload = { error_code: '', code: 'LEGACY_UPSTREAM_OUTCOME_UNKNOWN', terminal: false };
  // The flag is left out, so it is false: the service's explicit report counts even then.
  expect(isUnknownSubmitOutcome(failure(502, payload))).toBe(true);
  // With terminal true the same code no longer means unknown. The 400 with a sentence in detail is
  // then judged as an ordinary final refusal.
  const refusal = { ...payload, terminal: true, detail: '请求未受理' };
  expect(isUnknownSubmitOutcome(failure(400, refusal), true)).toBe(false);
});

// A status in text is converted for the list, so '503' counts, but zero is compared strictly, so
// '0' does not. A TypeError counts only when its message mentions fetch or network.
test.each<[unknown, boolean]>([
  [transportError('request_aborted'), false],
  [transportError('network_error'), true],
  [failure(425), true],
  [failure(501), false],
  [{ status: '503' }, true],
  [{ status: '0' }, false],
  [new TypeError('Failed to fetch'), true],
  ['offline', false],
])('%j is worth another query: %s', (error, transient) => {
  expect(isTransientRequestError(error)).toBe(transient);
});

test('a refused login is the only interruption that needs the user', () => {
  expect(taskQueryInterruptedMessage(failure(403))).toContain('重新登录');
  // Without an error the status becomes NaN, which is neither 401 nor 403, so the text promises
  // further queries.
  expect(taskQueryInterruptedMessage(undefined)).toContain('系统会继续查询');
});

// '500' fails by its number and 'timeout_refunded' by the list, while 'channel_not_configured'
// matches neither these nor the pattern and depends on isTaskUnavailable. '已完成后取消' holds a word
// for done and one for cancelled, so both predicates are true.
test.each([
  ['2', true, false],
  ['Completed', true, false],
  ['timeout_refunded', false, true],
  ['4', false, true],
  ['500', false, true],
  ['channel_not_configured', false, true],
  ['已完成后取消', true, true],
  ['generating', false, false],
])('the status "%s": done %s, failed %s', (status, done, failed) => {
  expect([isTaskDone(status), isTaskFailed(status)]).toEqual([done, failed]);
});
