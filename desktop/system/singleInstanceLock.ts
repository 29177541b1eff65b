import { createHash } from 'node:crypto';
import { realpathSync } from 'node:fs';
import { createServer } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

/** A name that the system gives to one process at a time, and takes back however that process ends. */
function lockName(folder: string): string {
  const name = `instance-${createHash('sha256').update(realpathSync(folder)).digest('hex').slice(0, 32)}`;
  if (process.platform === 'win32') return `\\\\.\\pipe\\${name}`;
  return process.platform === 'linux' ? `\0${name}` : join(tmpdir(), name);
}

/**
 * Takes the folder for this process until it ends; false when another one has it. Two browsers on one profile
 * would end as one ordinary browser window in the first program.
 */
export function singleInstanceLock(folder: string): Promise<boolean> {
  return new Promise((resolve, reject) => {
    const lock = createServer((visitor) => visitor.destroy());
    lock.unref();
    lock.on('error', (error: NodeJS.ErrnoException) => {
      if (error.code === 'EADDRINUSE') resolve(false);
      else reject(error);
    });
    lock.listen(lockName(folder), () => resolve(true));
  });
}
