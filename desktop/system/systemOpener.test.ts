/*
 * Checks that opening a path yields an error text without an opener, and an empty one while the
 * opener still runs.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { systemOpener } from './systemOpener';

// The stand-in for the opener is a shell script.
test.runIf(process.platform === 'linux')(
  'answers while the opened program still runs, and reports a missing opener',
  async () => {
    const folder = mkdtempSync(join(tmpdir(), 'orvanta-opener-'));
    onTestFinished(() => {
      vi.unstubAllEnvs();
      rmSync(folder, { recursive: true });
    });
    // With only this folder to search, `xdg-open` is missing until the script is written, whatever
    // the computer has installed. The script therefore names `/bin/sleep` in full.
    vi.stubEnv('PATH', folder);
    expect(await systemOpener.openPath(folder)).toContain('ENOENT');

    // Runs until the test has removed its folder.
    const script = '#!/bin/sh\nwhile [ -d "$1" ]; do /bin/sleep 0.1; done\n';
    writeFileSync(join(folder, 'xdg-open'), script, { mode: 0o755 });
    expect(await systemOpener.openPath(folder)).toBe('');
  },
);
