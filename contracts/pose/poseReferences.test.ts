/*
 * Covers the layout of reference pictures, the order kept by stored requests, and the checks on
 * picture addresses. The layout cases compare slot keys in order, since position matters as well
 * as presence. The address cases work on fixed text and pass the time explicitly, so the outcome
 * doesn't depend on the clock.
 */
import { expect, test } from 'vitest';
import {
  assertReferenceUrlsFresh,
  isUsableReferenceUrl,
  PoseGenerationImageExpiredError,
  poseReferenceOrderForVersion,
  poseReferenceUsages,
  signedUrlExpiry,
} from './poseReferences';

/**
 * An empty usage is enough, because a slot's usage must merely be text.
 */
const layout = (...keys: string[]) => keys.map((key) => ({ key, usage: '' }));
const keysOf = (slots: unknown, hasBackground: boolean) =>
  poseReferenceUsages(slots, hasBackground).map(({ key }) => key);

test('the background slot follows the background picture', () => {
  expect(keysOf(layout('background', 'pose', 'model', 'garment'), false)).toEqual([
    'pose',
    'model',
    'garment',
  ]);
  // A missing background slot is appended at the end, after any extra pictures.
  expect(keysOf(layout('pose', 'extra:鞋', 'model', 'garment'), true).at(-1)).toBe('background');
  expect(keysOf(undefined, true)).toEqual(['model', 'garment', 'pose', 'background']);
});

// The last row lacks a usage and fails the slot check, which runs before the check for missing
// roles and so gives a different message.
test.each([
  [layout('model', 'pose'), '参考图配置不完整'],
  [layout('model', 'pose', 'garment', 'pose'), '参考图配置不完整'],
  [layout('model', 'pose', 'garment', 'extra: '), '参考图配置不完整'],
  [[{ key: 'model' }], '参考图用法无法读取'],
])('refuses the layout %j', (slots, message) => {
  expect(() => poseReferenceUsages(slots, false)).toThrow(message);
});

test('a stored request keeps the order of its version', () => {
  expect(poseReferenceOrderForVersion('4')).toEqual(['model', 'pose', 'garment', 'background']);
  expect(poseReferenceOrderForVersion('5', '["pose","garment","model"]')[0]).toBe('pose');
  // Broken JSON is reported as an incomplete layout, not as a syntax error.
  expect(() => poseReferenceOrderForVersion('5', '[')).toThrow('参考图配置不完整');
  expect(() => poseReferenceOrderForVersion('6')).toThrow('版本无法识别');
});

// The path is decoded three times before the folder check: %25252F becomes %252F, then %2F, then a
// slash, which reveals kivo/pose. The folder name must match whole, so "poses" passes, and %zz is
// refused because decoding throws.
test.each([
  ['https://a.test/kivo/poses/1.png', true],
  ['https://a.test/x/KIVO/pose/1.png', false],
  ['https://a.test/kivo%25252Fpose', false],
  ['https://a.test/kivo%2525252Fpose', true],
  ['https://a.test/%zz', false],
  ['http://a.test/1.png', false],
  ['https://me@a.test/1.png', false],
  [' https://a.test/1.png', false],
])('%s is usable: %s', (address, isUsable) => {
  expect(isUsableReferenceUrl(address)).toBe(isUsable);
});

test('signed addresses expire', () => {
  // Signed at 03:04:05 and valid for 600 seconds, so it expires at 03:14:05. The mixed case shows
  // that parameter names are matched without regard to case.
  const signed = 'https://a.test/1.png?X-Oss-Signature=s&x-oss-date=20250102T030405Z&x-oss-expires=600';
  const expiry = Date.parse('2025-01-02T03:14:05Z');
  expect(signedUrlExpiry(signed)).toBe(expiry);
  expect(signedUrlExpiry('https://a.test/1.png?Signature=s&Expires=17')).toBe(17_000);
  // Without a signature the Expires parameter is not taken as an expiry.
  expect(signedUrlExpiry('https://a.test/1.png?Expires=17')).toBeNull();
  assertReferenceUrlsFresh([signed], expiry - 1);
  // An address counts as expired from the very millisecond of its expiry.
  expect(() => assertReferenceUrlsFresh([signed], expiry)).toThrow(PoseGenerationImageExpiredError);
});
