import { createHash } from 'node:crypto';
import { realpathSync, rmSync } from 'node:fs';
import { connect, createServer } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';

/** A program whose window was closed a moment ago still writes things down. */
const patience = 2000;

/** A name that the system gives to one process at a time. */
function lockName(folder: string): string {
  const name = `instance-${createHash('sha256').update(realpathSync(folder)).digest('hex').slice(0, 32)}`;
  if (process.platform === 'win32') return `\\\\.\\pipe\\${name}`;
  return process.platform === 'linux' ? `\0${name}` : join(tmpdir(), name);
}

/**
 * Takes the folder for this process until it ends; false when another one has it. Two browsers on one profile
 * would end as one ordinary browser window in the first program.
 */
export async function singleInstanceLock(folder: string): Promise<boolean> {
  const name = lockName(folder);
  const giveUp = performance.now() + patience;
  while (!(await take(name))) {
    if (performance.now() > giveUp) return false;
    await wait(50);
  }
  return true;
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

/** Linux and Windows take the name back however a process ends. Elsewhere it is a file, where nobody answers then. */
function removeAbandoned(path: string): void {
  const visit = connect(path, () => visit.destroy());
  visit.on('error', () => rmSync(path, { force: true }));
}
