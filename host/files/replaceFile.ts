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
 * Writes a file so that readers, and whoever comes after a power cut, find the old content or the new one,
 * never a part. Missing folders are made. In place of the content a function may write it to the path that it is
 * given.
 */
export async function replaceFile(
  path: string,
  content: string | Uint8Array | Iterable<string> | ((temporary: string) => Promise<void>),
  { check, mode = 0o600 }: ReplaceOptions = {},
): Promise<void> {
  await mkdir(dirname(path), { recursive: true });
  // Of its own: a long name has no room for more.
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
 * Runs the operations of one key one after another, whether the one before failed or not. Whoever reads a file,
 * changes it and writes it back does all three inside one operation, under the file's path. An operation that
 * queues another one under its own key waits for ever.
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
