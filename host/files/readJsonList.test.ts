/*
 * Checks that `readJsonList` returns the same list for each layout, and throws for text that is
 * cut off, empty or no list. Each case overwrites one file in a temporary folder.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, expect, test } from 'vitest';
import { readJsonList } from './readJsonList';

const folder = mkdtempSync(join(tmpdir(), 'orvanta-list-'));
afterAll(() => rmSync(folder, { recursive: true }));

function read(text: string): Promise<unknown[]> {
  writeFileSync(join(folder, 'list.json'), text);
  return readJsonList(join(folder, 'list.json'));
}

/**
 * Large enough for several reads of 32 KiB. The name holds the record separator, but JSON escapes
 * its line break, so no cut may happen there.
 */
const list = Array.from({ length: 3000 }, (_, id) => ({ size: { id }, name: '保温杯😀\n  },', id }));
const written = JSON.stringify(list, null, 2);

test.each([
  ['the layout of the client', written],
  ['one line', JSON.stringify(list)],
  ['a layout in which inner objects look like records', JSON.stringify(list, null, 1)],
])('reads a list of many pieces in %s', async (_, text) => {
  expect(await read(text)).toEqual(list);
});

// The first text ends in a comma without the closing bracket, so the second, whole parse fails
// too.
test.each([
  ['cut off after a record', written.slice(0, written.lastIndexOf('\n  {'))],
  ['empty', ''],
  ['an object', '{}'],
])('refuses a file that is %s', async (_, text) => {
  await expect(read(text)).rejects.toThrow();
});
