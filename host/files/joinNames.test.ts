/*
 * Checks that long folder names are shortened further for Windows, and that the resulting folder
 * still leaves room for a usable file name.
 */
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { joinNames } from './joinNames';
import { shortenName } from './shortenName';

const root = 'C:\\Users\\shop\\Pictures\\Orvanta\\cross_border\\buyer_show_batch';
const title = 'Insulated Stainless Steel Tumbler with Handle and Straw, Leakproof Travel Mug for Coffee';

test('long product names leave room for files that Windows programs can open', () => {
  // Each round takes one character off the longest part, so both titles shrink together and the
  // two-character name stays whole.
  const folder = joinNames(root, [`01_${title}`, `02_${title}`, '主图'], 'win32');
  const [, first = '', second = '', third = ''] = folder.slice(root.length).split(/[\\/]/);
  expect([first.slice(0, 12), second.slice(0, 12), third]).toEqual(['01_Insulated', '02_Insulated', '主图']);
  const name = shortenName(title, '_20261227_01.jpeg', folder, 'win32');
  expect(`${folder}\\${name}_20261227_01.jpeg`.length).toBeLessThanOrEqual(259);
  expect(name.length).toBeGreaterThan(40);

  expect(joinNames('/pictures', [title], 'linux')).toBe(join('/pictures', title.slice(0, 80)));
  expect(shortenName(title, '.jpeg', 'x'.repeat(250), 'linux')).toBe(title);
});

test('a shortened name neither ends in a blank nor loses half a character', () => {
  // Names are cut by code points, so both halves of an emoji go together; the pattern would match
  // a lone first half at the end.
  expect(joinNames(root, [`${'a b '.repeat(20)}`, '😀'.repeat(40)], 'win32')).not.toMatch(
    / [\\/]|[\uD800-\uDBFF]$/,
  );
});
