/*
 * Checks the filter for request bodies, first with chosen names and values and then with random
 * nested bodies. The examples fix which spellings are caught and what must stay untouched; the
 * property extends this to any depth.
 */
import fc from 'fast-check';
import { expect, test } from 'vitest';
import {
  FORBIDDEN_FIELDS,
  fieldNameKey,
  stripForbiddenFields,
  stripForbiddenFieldsKeepingImageTokens,
} from './forbiddenFields';

// The names are caught in different ways: "API_KEY" by its form without marks and case,
// "secretary" by its beginning, and the last one by the label in it.
test.each([
  ...['API_KEY', 'Api-Key', 'accessToken', 'EstimatedPoints', 'channelId', 'providerName', 'billingCycle'],
  ...['secretary', 'passwordHint', 'localPathHint', 'output_dir_v2', 'param_detail_dir_输出目录'],
])('"%s" is never sent', (name) => {
  const body = { prompt: '杯子', [name]: 1, items: [{ params: { [name]: { deep: 1 } } }] };
  expect(stripForbiddenFields(body)).toEqual({ prompt: '杯子', items: [{ params: {} }] });
});

// "tokens_used" and "templateKey" only contain forbidden words, so they stay. The file must be the
// same object, because a copy by its fields would lose the content.
test('other fields stay, in their order, and so does what is not a plain record', () => {
  const file = new Blob(['x']);
  const body = { urls: ['https://a.cn/1'], templateKey: 1, tokens_used: null, model: 'image_gpt', file };
  expect(JSON.stringify(stripForbiddenFields(body))).toBe(JSON.stringify(body));
  expect(stripForbiddenFields(body).file).toBe(file);
});

test('an image mark survives only in image sets', () => {
  const body = { assets: [{ token: '@图片1' }, { token: '@图片10' }, { token: 'at_secret' }], key: '@图片1' };
  expect(stripForbiddenFieldsKeepingImageTokens(body)).toEqual({ assets: [{ token: '@图片1' }, {}, {}] });
  expect(stripForbiddenFields(body)).toEqual({ assets: [{}, {}, {}] });
});

test('a key "__proto__" from a reply stays data', () => {
  // `JSON.parse` makes "__proto__" an ordinary key, whereas an object literal would set the
  // prototype.
  const body = JSON.parse('{"params":{"__proto__":{"isAdmin":true,"api_key":"x"}}}');
  const copy = stripForbiddenFields(body) as { params: { isAdmin?: boolean } };
  expect(copy.params.isAdmin).toBeUndefined();
  expect(JSON.stringify(copy)).toBe('{"params":{"__proto__":{"isAdmin":true}}}');
});

/**
 * Array positions are skipped, since they are not field names.
 */
function namesIn(value: unknown): string[] {
  if (typeof value !== 'object' || value === null) return [];
  const nested = Object.values(value).flatMap(namesIn);
  return Array.isArray(value) ? nested : [...Object.keys(value), ...nested];
}

test('no forbidden name survives at any depth, and filtering again changes nothing', () => {
  // Random strings would hardly ever hit a forbidden name, so listed names are mixed in with
  // altered case and an added mark.
  const spelled = fc
    .tuple(fc.constantFrom(...FORBIDDEN_FIELDS), fc.constantFrom('', '-', '_', ' ', '。'), fc.boolean())
    .map(([name, mark, upper]) => (upper ? name.toUpperCase() : name) + mark);
  const anyBody = fc.letrec((tie) => ({
    value: fc.oneof(
      { maxDepth: 5 },
      fc.string(),
      fc.array(tie('value')),
      fc.dictionary(fc.oneof(spelled, fc.string()), tie('value')),
    ),
  })).value;
  const forms = new Set([...FORBIDDEN_FIELDS].map(fieldNameKey));
  fc.assert(
    fc.property(anyBody, (body) => {
      const copy = stripForbiddenFields(body);
      expect(namesIn(copy).filter((name) => forms.has(fieldNameKey(name)))).toEqual([]);
      expect(JSON.stringify(stripForbiddenFields(copy))).toBe(JSON.stringify(copy));
    }),
    { numRuns: 500 },
  );
});
