/*
 * Gives caseClashes one pair of paths at a time.
 */
import { expect, test } from 'vitest';
import { caseClashes } from './checkCase.mjs';

test.each([
  ['pages/foo.ts', 'pages/Foo.tsx', true],
  ['pages/a.css', 'pages/A.css', true],
  ['pages/ui/', 'pages/UI/', true],
  ['pages/Foo.tsx', 'pages/Foo.module.css', false],
  ['pages/Board.tsx', 'pages/board/', false],
  ['host/foo.ts', 'pages/Foo.tsx', false],
])('%s beside %s clashes: %s', (first, second, clashes) => {
  expect(caseClashes([first, second])).toEqual(clashes ? [[first, second]] : []);
});
