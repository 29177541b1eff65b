/*
 * Runs missingPaths on one text that mixes present, missing and unpathlike names.
 */
import { expect, it } from 'vitest';
import { missingPaths } from './checkDocs.mjs';

it('finds what a text names and nobody has', () => {
  const paths = ['README.md', 'host/', 'host/main.ts', 'host/files/', 'host/files/replaceFile.ts'];
  const text = `\`host/main.ts\`, \`replaceFile.ts\`, \`files/\`, [home](README.md), \`host/<subject>/\`, \`npm test\`,
    \`host/gone.ts\`, \`aceFile.ts\`, \`old/\` and [more](docs/more.md)`;
  // aceFile.ts ends replaceFile.ts but is no whole segment of its path, so it counts as missing.
  expect(missingPaths(text, paths)).toEqual(['host/gone.ts', 'aceFile.ts', 'old/', 'docs/more.md']);
});
