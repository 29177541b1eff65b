import { createHash } from 'node:crypto';
import { readdirSync, readFileSync, readlinkSync, realpathSync, rmSync, statSync } from 'node:fs';
import { connect, createServer } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';

/** An instance that was closed a moment ago may still be writing its files. */
const LOCK_WAIT_MS = 2000;

/** A name that the system gives to one process at a time. */
function lockName(folder: string): string {
  const name = `instance-${createHash('sha256').update(realpathSync(folder)).digest('hex').slice(0, 32)}`;
  if (process.platform === 'win32') return `\\\\.\\pipe\\${name}`;
  return process.platform === 'linux' ? `\0${name}` : join(tmpdir(), name);
}

/**
 * Locks the folder until this process exits; false when another process holds it. A second browser on the same profile
 * would open as an ordinary window of the first.
 */
export async function singleInstanceLock(folder: string): Promise<boolean> {
  const name = lockName(folder);
  const giveUp = performance.now() + LOCK_WAIT_MS;
  while (!(await take(name))) {
    if (performance.now() > giveUp) return false;
    await wait(50);
  }
  return true;
}

/**
 * Whether the lock is held by none of the user's own programs. On Linux any user of the computer can take its name, and
 * would keep the program from starting.
 */
export function isLockedByAnotherUser(folder: string): boolean {
  if (process.platform !== 'linux') return false;
  const name = lockName(folder).slice(1);
  const entry = readFileSync('/proc/net/unix', 'utf8')
    .split('\n')
    .find((line) => line.includes(name));
  const socket = `socket:[${entry?.trim().split(/\s+/)[6]}]`;
  const holdsIt = (pid: string): boolean => {
    const files = `/proc/${pid}/fd`;
    const isOwn = attempt(() => statSync(files).uid) === process.getuid?.();
    const open = (isOwn && attempt(() => readdirSync(files))) || [];
    return open.some((file) => attempt(() => readlinkSync(join(files, file))) === socket);
  };
  return entry !== undefined && !readdirSync('/proc').filter(Number).some(holdsIt);
}

/** Undefined for a process that has ended or a file that it has closed meanwhile. */
function attempt<Value>(read: () => Value): Value | undefined {
  try {
    return read();
  } catch {
    return undefined;
  }
}

function take(name: string): Promise<boolean> {
  return new Promise((resolve, reject) => {
    const lock = createServer((visitor) => visitor.destroy());
    lock.unref();
    lock.on('error', (error: NodeJS.ErrnoException) => {
      if (error.code !== 'EADDRINUSE') return reject(error);
      if (process.platform === 'darwin') removeAbandoned(name);
      resolve(false);
    });
    lock.listen(name, () => resolve(true));
  });
}

/**
 * Linux and Windows release the name however a process ends. On macOS it is a socket file, which a crash leaves behind.
 */
function removeAbandoned(path: string): void {
  const visit = connect(path, () => visit.destroy());
  visit.on('error', () => rmSync(path, { force: true }));
}
