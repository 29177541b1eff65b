/*
 * Checks that files are removed by access time, and only once the folder exceeds its limit.
 */
import { mkdtempSync, readdirSync, rmSync, utimesSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { limitFolder } from './limitFolder';

// Wine can't set access times.
test.skipIf(process.env.WINEPREFIX)('a full folder keeps what was read last', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'limit-'));
  const readAt = { a: 500, b: 100, c: 400, d: 200, e: 300 };
  for (const [name, time] of Object.entries(readAt)) {
    writeFileSync(join(folder, name), name);
    // The shared modification time of 1 leaves only the access time to decide the order.
    utimesSync(join(folder, name), time, 1);
  }
  await limitFolder(folder, 5);
  expect(readdirSync(folder)).toHaveLength(5);
  // Five files exceed four, so ceil(4 * 0.75) = 3 stay: those read at 500, 400 and 300.
  await limitFolder(folder, 4);
  expect(readdirSync(folder)).toEqual(['a', 'c', 'e']);
  rmSync(folder, { recursive: true });
});
