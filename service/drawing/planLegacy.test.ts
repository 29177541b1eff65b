/*
 * Runs planLegacy on bodies that name size, tier and ratio in different fields, and checks the
 * canvas and tier that result.
 */
import { expect, test } from 'vitest';
import { planLegacy } from './planLegacy';

test.each([
  [{ size: '1360x2048', aspectRatio: '2:3' }, '1360x2048', '2K'],
  [{ size: '2K', aspectRatio: '3:4' }, '1536x2048', '2K'],
  [{ size_tier: '4K', aspect_ratio: '4:3' }, '3264x2448', '4K'],
  [{ resolution: '1K', aspectRatio: '16:9' }, '1360x768', '1K'],
  [{ resolution: '2K', aspectRatio: 'auto' }, '2048x2048', '2K'],
  [{}, '1024x1024', '1K'],
])('%j is %s', (body, size, tier) => {
  const planned = planLegacy(body);
  // The one-element array also pins that a body without output_count plans one picture.
  expect(planned.pictures.map(({ width, height }) => `${width}x${height}`)).toEqual([size]);
  expect(planned.tier).toBe(tier);
});
