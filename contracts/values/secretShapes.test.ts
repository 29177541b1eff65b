import { expect, test } from 'vitest';
import { SECRET_SHAPES } from './secretShapes';

const mask = (text: string) =>
  SECRET_SHAPES.reduce((masked, [pattern, shown]) => masked.replace(pattern, shown), text);

test.each([
  '<Code>NoSuchKey</Code><AWSAccessKeyId>SECRET</AWSAccessKeyId>',
  'Set-Cookie: session=SECRET; Path=/',
  'Authorization: Basic SECRET==',
  'ftp://shop:SECRET@files.test/a.png',
  "{'api_key': 'SECRET', 'size': '2K'}",
  'got eyJhbGciOiJIUzI1NiJ9.eyJzdWIiOiIxIn0.SECRET here',
])('%s', (text) => {
  expect(mask(text)).not.toContain('SECRET');
  expect(mask(text)).toContain('<redacted>');
});

test('phone numbers are hidden, and other numbers stay', () => {
  expect(mask('来自 13800138000、+86 13800138000')).toBe('来自 <redacted>、<redacted>');
  const kept = 'image_13800138000 1767225600000 20260105 NoSuchKey 138';
  expect(mask(kept)).toBe(kept);
});

// Each would take minutes in quadratic time, so the test's time limit is the check.
test.each(['<key>', 'cookie', 'authorization: ', "'key':'", 'ftp://a:', 'eyJ', "'", ' ', '138'])(
  'many of "%s" are read in linear time',
  (part) => {
    expect(mask(part.repeat(200_000)).length).toBeGreaterThan(0);
  },
);
