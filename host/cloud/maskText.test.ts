import { expect, test } from 'vitest';
import { maskText } from './maskText';

const nested = (value: unknown, depth: number): string => {
  let text = JSON.stringify(value);
  for (let i = 0; i < depth; i++) text = JSON.stringify({ body: text });
  return text;
};

test.each([
  ['Authorization: bearer  aB.c_d-e+f/g==, next', 'Authorization: Bearer <redacted>, next'],
  ['id at_12.x-y_z, ck_9 here', 'id at_<redacted>, ck_<redacted> here'],
  ['see "https://a.example/x?sign=1&b=2" and http://b\\n', 'see "<url>" and <url>\\n'],
  ['{"Prompt" : "a \\" b","model":"m"}', '{"prompt":"<redacted>","model":"m"}'],
  ['{\\"prompt\\" : \\"x\\", \\"n\\":1}', '{\\"prompt\\":\\"<redacted>\\", \\"n\\":1}'],
  ['{"prompt_text":"x","userRequirements":"y"}', '{"text":"<redacted>","text":"<redacted>"}'],
  ['{"code":"482913"}', '{"code":"<redacted>"}'],
  ['{"code":401,"error_code":"busy"}', '{"code":401,"error_code":"busy"}'],
  ['{"access_token":"cut off in the mid', '{"access_token":"<redacted>"'],
])('%s', (text, masked) => {
  expect(maskText(text)).toBe(masked);
});

test('no secret stays readable, however deep its JSON stands inside other JSON', () => {
  const secret = 'S"ec\\ret\\';
  const names = [
    'password',
    'token',
    'access_token',
    'refresh_token',
    'captcha_token',
    'x-oss-security-token',
  ];
  for (const depth of [0, 1, 2, 3]) {
    for (const name of names) {
      const text = nested({ before: 'kept 1', [name]: secret, after: 'kept 2' }, depth);
      const masked = maskText(text);
      expect(masked).not.toMatch(/S.*ec|ret/);
      expect(masked).toContain('kept 1');
      expect(masked).toContain('kept 2');
      expect(() => JSON.parse(masked)).not.toThrow();
    }
  }
});

test('the text is cut after everything is hidden', () => {
  expect(maskText(`{"prompt":"${'x'.repeat(5_000)}"}${'y'.repeat(5_000)}`)).toMatch(
    /^{"prompt":"<redacted>"}y+$/,
  );
  expect(maskText('z'.repeat(9_000))).toHaveLength(4_000);
});
