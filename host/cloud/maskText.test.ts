/*
 * Checks that maskText hides private values in plain text, in JSON and in JSON nested as strings,
 * while harmless neighbours stay readable. The table pins exact outputs, the loop covers
 * combinations of name and depth, and the remaining tests cover the length limit and the running
 * time.
 */
import { expect, test } from 'vitest';
import { maskText } from './maskText';

/**
 * Depth 1 turns {"a":1} into {"body":"{\"a\":1}"}; each further level escapes the quotes and
 * backslashes again.
 */
const nested = (value: unknown, depth: number): string => {
  let text = JSON.stringify(value);
  for (let i = 0; i < depth; i++) text = JSON.stringify({ body: text });
  return text;
};

// Field names come out in lower case or as "text". A numeric `code` stays because it is a status,
// while a quoted one is hidden. A value that is cut off gets its closing quotes, but the record
// stays open.
test.each([
  ['Authorization: bearer  aB.c_d-e+f/g==, next', 'Authorization: Bearer <redacted>, next'],
  ['id at_12.x-y_z, ck_9 here', 'id at_<redacted>, ck_<redacted> here'],
  ['see "https://a.example/x?sign=1&b=2" and http://b\\n', 'see "<url>" and <url>\\n'],
  ['{"Prompt" : "a \\" b","model":"m"}', '{"prompt":"<redacted>","model":"m"}'],
  ['{\\"prompt\\" : \\"x\\", \\"n\\":1}', '{\\"prompt\\":\\"<redacted>\\", \\"n\\":1}'],
  ['{"prompt_text":"x","userRequirements":"y"}', '{"text":"<redacted>","text":"<redacted>"}'],
  ['{"code":"482913"}', '{"code":"<redacted>"}'],
  ['{"code":401,"error_code":"busy"}', '{"code":401,"error_code":"busy"}'],
  [
    '{"prompts":["a]",{"x":"b"}],"negative_prompt":"c","n":1}',
    '{"prompts":"<redacted>","negative_prompt":"<redacted>","n":1}',
  ],
  ['{"u":"https:\\/\\/a.example\\/x?a=1\\u0026sign=2"}', '{"u":"<url>"}'],
  ['{"u":"/put/x?a=1&X-Oss-Signature=2"}', '{"u":"/put/x?a=1&X-Oss-Signature=<redacted>"}'],
  ['{"loc":["body","password"],"input":"hunter2"}', '{"loc":["body","password"],"input":"<redacted>"}'],
  [
    '{"api_key":"k","sms_code":482913,"pass\\u0077ord":"p"}',
    '{"api_key":"<redacted>","sms_code":"<redacted>","password":"<redacted>"}',
  ],
  [
    '{"statusText":"OK","prompt_len":3,"context":{"a":1}}',
    '{"statusText":"OK","prompt_len":3,"context":{"a":1}}',
  ],
  [
    '{"phone":"1380000101","user_mobile":14155550123,"phoneNumber":"+1 415 555 0123","microphone":"on"}',
    '{"phone":"<redacted>","user_mobile":"<redacted>","phonenumber":"<redacted>","microphone":"on"}',
  ],
  ['{"access_token":"cut off in the mid', '{"access_token":"<redacted>"'],
])('%s', (text, masked) => {
  expect(maskText(text)).toBe(masked);
});

test('secrets are masked in nested JSON strings at any depth', () => {
  // The quote inside and the backslash at the end would make a scan that miscounts escapes stop
  // too early or run into the next field.
  const secret = 'S"ec\\ret\\';
  const names = [
    'password',
    'token',
    'access_token',
    'refresh_token',
    'captcha_token',
    'x-oss-security-token',
    'apiKey',
    'negative_prompt',
  ];
  for (const depth of [0, 1, 2, 3]) {
    for (const name of names) {
      // Odd depths put the secret in a list, so both texts and compound values are covered.
      const text = nested(
        { before: 'kept 1', [name]: depth % 2 ? [secret] : secret, after: 'kept 2' },
        depth,
      );
      const masked = maskText(text);
      // Matches either piece of the secret, however many backslashes stand between them.
      expect(masked).not.toMatch(/S.*ec|ret/);
      expect(masked).toContain('kept 1');
      // Fails if the masking swallows what follows the secret.
      expect(masked).toContain('kept 2');
      expect(() => JSON.parse(masked)).not.toThrow();
    }
  }
});

test('the text is truncated after masking', () => {
  // Cut first, the text would end within the prompt and show no "y". Masked first, the record
  // shrinks to 23 characters and leaves room for 3,977 of them.
  expect(maskText(`{"prompt":"${'x'.repeat(5_000)}"}${'y'.repeat(5_000)}`)).toMatch(
    /^{"prompt":"<redacted>"}y+$/,
  );
  expect(maskText('z'.repeat(9_000))).toHaveLength(4_000);
});

// Each would take minutes in quadratic time, so the test's time limit is the check.
test.each([
  ['backslashes in a prompt', `{"prompt":"${'\\'.repeat(2_000_000)}x"}`],
  ['backslashes anywhere', '\\'.repeat(2_000_000)],
  ['open lists', '"prompt":['.repeat(200_000)],
  ['long names', `"${'a'.repeat(2_000_000)}`],
  ['blanks', `"a"${' '.repeat(2_000_000)}Bearer${' '.repeat(2_000_000)}`],
  ['queries', '?sig'.repeat(500_000)],
])('%s are masked in linear time', (_, text) => {
  expect(maskText(text).length).toBeLessThanOrEqual(4_000);
});
