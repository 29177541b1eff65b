import { chmod, constants, copyFile } from 'node:fs/promises';

/**
 * Copies a file's content without its permissions, so that the copy of a read-only file can be changed and removed.
 * Uses copy-on-write where the file system has it.
 */
export async function copyContent(source: string, target: string): Promise<void> {
  await copyFile(source, target, constants.COPYFILE_FICLONE);
  // Network drives may refuse `chmod`, and don't need it.
  await chmod(target, 0o644).catch(() => {});
}
