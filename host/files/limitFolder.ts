import { readdir, rm, stat } from 'node:fs/promises';
import { join } from 'node:path';

const pauseMs = 30_000;
const awaited = new Set<string>();

/** Limits a folder that is being filled, now and then. */
export function limitFolderSoon(folder: string, most: number): void {
  if (awaited.has(folder)) return;
  awaited.add(folder);
  setTimeout(() => {
    awaited.delete(folder);
    limitFolder(folder, most).catch(() => {});
  }, pauseMs).unref();
}

/** When a folder holds more than `most` files, removes the least recently read ones, down to three quarters. */
export async function limitFolder(folder: string, most: number): Promise<void> {
  const names = await readdir(folder);
  if (names.length <= most) return;
  const files: { path: string; readAt: number }[] = [];
  // Sequential, so that other file operations aren't starved.
  for (const name of names) {
    const path = join(folder, name);
    files.push({ path, readAt: (await stat(path)).atimeMs });
  }
  files.sort((one, other) => other.readAt - one.readAt);
  for (const { path } of files.slice(Math.ceil(most * 0.75))) await rm(path, { force: true });
}
