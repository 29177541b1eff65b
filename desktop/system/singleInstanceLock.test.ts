/*
 * Checks that a folder reached through a symbolic link shares the lock of the folder itself, and
 * that a name held by another user is recognised as such. Both tests take real locks for new
 * temporary folders; the second needs another process to hold the name.
 */
import { spawn } from 'node:child_process';
import { createHash } from 'node:crypto';
import { once } from 'node:events';
import { mkdtempSync, rmSync, symlinkSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { isLockedByAnotherUser, singleInstanceLock } from './singleInstanceLock';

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
    // The lock was refused, but its holder is this same user.
    expect(isLockedByAnotherUser(alias)).toBe(false);
    expect(await singleInstanceLock(other)).toBe(true);
    rmSync(other, { recursive: true });
    rmSync(folder, { recursive: true });
  },
);

// Only the administrator can start a program as another user.
test.runIf(process.platform === 'linux' && process.getuid?.() === 0)(
  'a name that another user has taken is told from a running program',
  async () => {
    const folder = mkdtempSync(join(tmpdir(), 'lock-'));
    onTestFinished(() => rmSync(folder, { recursive: true }));
    // Must equal the name that the lock derives from the folder; otherwise the other process would
    // hold an unrelated one and the lock below would succeed.
    const name = `instance-${createHash('sha256').update(folder).digest('hex').slice(0, 32)}`;
    // The child's script receives `\0` as an escape, so its name begins with a zero character: an
    // abstract socket on Linux, with no file on disk.
    const code = `require('net').createServer().listen('\\0${name}', () => console.log('taken'))`;
    // Starts in the root folder, because the other user may have no access to the current one.
    const other = spawn(process.execPath, ['-e', code], { uid: 65534, cwd: '/' });
    onTestFinished(() => void other.kill());
    // Waits until the name is really taken, or this process could get it first.
    await once(other.stdout, 'data');
    expect(await singleInstanceLock(folder)).toBe(false);
    expect(isLockedByAnotherUser(folder)).toBe(true);
  },
);
