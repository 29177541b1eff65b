import { mkdtempSync, rmSync, symlinkSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { singleInstanceLock } from './singleInstanceLock';

// Wine has no symbolic links, and lets two processes take one pipe name.
test.skipIf(process.env.WINEPREFIX)(
  'a folder has one lock owner under any of its paths; other folders are independent',
  async () => {
    const folder = mkdtempSync(join(tmpdir(), 'lock-'));
    const other = mkdtempSync(join(tmpdir(), 'lock-'));
    const alias = join(other, 'alias');
    symlinkSync(folder, alias);
    expect(await singleInstanceLock(folder)).toBe(true);
    expect(await singleInstanceLock(alias)).toBe(false);
    expect(await singleInstanceLock(other)).toBe(true);
    rmSync(other, { recursive: true });
    rmSync(folder, { recursive: true });
  },
);
