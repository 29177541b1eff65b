/*
 * Checks how failures are read from values of unknown shape: the search for a code or status in
 * nested records, and the filter that decides whether a text may reach the user.
 */
import { expect, test } from 'vitest';
import { ApiRequestError, apiErrorStatus, httpStatusOf } from './ApiRequestError';
import { permissionErrorCode } from './errorPayload';
import { safeUserMessage } from './safeUserMessage';

/**
 * Wraps from the last name outwards, so ['payload', 'data'] gives { payload: { data: value } }.
 */
const inside = (levels: string[], value: unknown): unknown =>
  levels.reduceRight((inner, name) => ({ [name]: inner }), value);

// The outer value is level 0, so four keys put the record at level 4, which is still tested but
// not entered. A fifth key is out of reach.
test('a code is found up to four levels deep, and a cycle ends the search', () => {
  const record = { error_code: 'upstream_failed' };
  expect(permissionErrorCode(inside(['payload', 'data', 'error', 'detail'], record))).toBe('upstream_failed');
  expect(permissionErrorCode(inside(['payload', 'data', 'error', 'detail', 'data'], record))).toBe('');
  const circle: Record<string, unknown> = {};
  circle.data = circle;
  expect(permissionErrorCode(circle)).toBe('');
});

// Letters, digits and underscores count as part of a code: "=" and "!" may touch it, a leading "x"
// may not.
test.each([
  ['code=account_permission_denied!', 'account_permission_denied'],
  ['xaccount_permission_denied', ''],
])('a code within "%s" must stand alone', (message, code) => {
  expect(permissionErrorCode(new Error(message))).toBe(code);
});

test('the HTTP status is found in fields and texts; only an unanswered call has 0', () => {
  expect(httpStatusOf({ data: { status: 'failed', upstream_status: '502' } })).toBe(502);
  expect(httpStatusOf(new Error('HTTP 502'))).toBe(502);
  expect(httpStatusOf({ status: 2 })).toBeNull();
  expect(apiErrorStatus(new ApiRequestError(0, { status: 502 }, ''))).toBe(0);
});

// "At startup" resembles a stack trace line, since the patterns ignore case.
test.each([
  '',
  '出错 HTTP 502',
  'task_id 丢失',
  '请求ID：7',
  '见 https://a.test',
  'At startup',
  '打开 /api/v1/x 失败',
  '{"a": 1}',
  'C:\\temp\\a.log',
  'password=7',
  'no_such_model',
  'SELECT a FROM b',
  'SQL错误',
  '服务端内部异常',
])('"%s" is not for users', (text) => {
  expect(safeUserMessage(text, 'x')).toBe('x');
});

// A slash suggests a path only at the start or after a space, colon or quote, so 9/16 passes.
test('a plain sentence is shown to users', () => {
  expect(safeUserMessage(' 尺寸为 3:4 或 9/16。 ')).toBe('尺寸为 3:4 或 9/16。');
});
