import { expect, test } from 'vitest';
import { fileBaseName, safeFilePart, safeFolderName } from './safeFilePart';

test.each([
  ['', 'result', '未命名'],
  ['   ', '   ', '未命名'],
  ['春季/连衣裙: "新"?', '春季_连衣裙_ _新__', '春季_连衣裙_ _新__'],
  [' a\n\u0000b ', ' a__b ', 'a__b'],
  ['x'.repeat(100), 'x'.repeat(80), 'x'.repeat(80)],
  [`${'x'.repeat(79)}😀`, 'x'.repeat(79), 'x'.repeat(79)],
  // None of these may lead out of the folder that the name is joined to.
  ['.', '_', '_'],
  ['..', '__', '__'],
  ['.. ', '__ ', '__'],
  ['../..', '.._..', '.._..'],
  ['..a', '..a', '..a'],
])('%j is safe in a path', (text, file, folder) => {
  expect(safeFilePart(text)).toBe(file);
  expect(safeFolderName(text)).toBe(folder);
});

test('a base name loses only the last extension', () => {
  expect(['a.tar.gz', 'photo', '.png'].map(fileBaseName)).toEqual(['a.tar', 'photo', 'material']);
});
