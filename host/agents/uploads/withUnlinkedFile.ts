import { constants, type Stats } from 'node:fs';
import { type FileHandle, lstat, open, realpath } from 'node:fs/promises';

export interface OpenedFile {
  handle: FileHandle;
  size: number;
  /** The handle and the path still name the same, unmodified file. */
  isUnchanged(): Promise<boolean>;
}

/** Without `dev`: Windows 11 can name a volume by 32 bits for a handle, and by 64 for a path. */
const sameFile = (a: Stats, b: Stats) => a.ino === b.ino && a.size === b.size && a.mtimeMs === b.mtimeMs;

/** Opens a regular file that no link leads to, and closes it after `use`. Throws `refusal` for anything else. */
export async function withUnlinkedFile<Result>(
  path: string,
  refusal: Error,
  use: (file: OpenedFile) => Promise<Result>,
): Promise<Result> {
  if ((await realpath(path)) !== path) throw refusal;
  // Without O_NONBLOCK, opening a named pipe would never return.
  const handle = await open(path, constants.O_RDONLY | constants.O_NOFOLLOW | constants.O_NONBLOCK);
  try {
    const opened = await handle.stat();
    const isUnchanged = () =>
      Promise.all([handle.stat(), lstat(path)]).then(
        (now) => now.every((stats) => sameFile(opened, stats)),
        () => false,
      );
    if (!opened.isFile() || !(await isUnchanged())) throw refusal;
    return await use({ handle, size: opened.size, isUnchanged });
  } finally {
    await handle.close();
  }
}
