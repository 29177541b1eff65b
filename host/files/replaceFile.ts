import { randomUUID } from 'node:crypto';
import { mkdir, rm, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { renameWithRetry } from './renameWithRetry';
import { writeToDisk } from './writeToDisk';

interface ReplaceOptions {
  /** Runs when the new content is on the disk; throwing leaves the old file as it was. */
  check?: () => void | Promise<void>;
  /** Only the user may read the file when absent. */
  mode?: number;
}

/**
 * Replaces a file atomically and durably, creating missing folders. `content` may be a function that writes to the
 * temporary path it is given.
 */
export async function replaceFile(
  path: string,
  content: string | Uint8Array | Iterable<string> | ((temporary: string) => Promise<void>),
  { check, mode = 0o600 }: ReplaceOptions = {},
): Promise<void> {
  await mkdir(dirname(path), { recursive: true });
  // Not derived from the file's name, which may already be at the length limit.
  const temporary = join(dirname(path), `.${randomUUID()}.tmp`);
  try {
    await (typeof content === 'function'
      ? content(temporary)
      : writeFile(temporary, content, { flag: 'wx', mode }));
    await writeToDisk(temporary);
    await check?.();
    await renameWithRetry(temporary, path);
  } catch (error) {
    await rm(temporary, { force: true }).catch(() => {});
    throw error;
  }
}

const lastOfKey = new Map<string, Promise<unknown>>();

/**
 * Runs the operations of one key in order, also after a failure. A read-modify-write of a file belongs in one
 * operation, keyed by its path. An operation that awaits another under its own key deadlocks.
 */
export function queuePerKey<Result>(key: string, operation: () => Promise<Result>): Promise<Result> {
  const before = lastOfKey.get(key) ?? Promise.resolve();
  const result = before.then(operation);
  const settled = result.then(
    () => {},
    () => {},
  );
  lastOfKey.set(key, settled);
  settled.then(() => {
    if (lastOfKey.get(key) === settled) lastOfKey.delete(key);
  });
  return result;
}
