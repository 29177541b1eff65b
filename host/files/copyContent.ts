import { chmod, constants, copyFile } from 'node:fs/promises';

/**
 * Copies what a file holds, not how it is protected: nobody could change or remove the copy of a write-protected
 * one. Where the file system can, both share their content until one is changed.
 */
export async function copyContent(source: string, target: string): Promise<void> {
  await copyFile(source, target, constants.COPYFILE_FICLONE);
  // Network drives may refuse, and need none.
  await chmod(target, 0o644).catch(() => {});
}
