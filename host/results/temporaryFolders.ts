import { randomBytes } from 'node:crypto';
import { existsSync, readdirSync } from 'node:fs';
import { mkdir, readFile, rm, writeFile } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { exists } from '../files/exists';
import { releaseReservedNames } from './publishFile';

interface Owner {
  readonly userData: string;
}

export interface TemporaryFolder {
  readonly path: string;
  remove(): Promise<void>;
}

const prefix = '.orvx-save-';
const notesFolder = (owner: Owner): string => join(owner.userData, 'unfinished-saves');

/**
 * Creates a temporary folder inside the target folder, so that files are published without copying. A note in the
 * user-data folder lets the next start clean it up.
 */
export async function makeTemporaryFolder(owner: Owner, parent: string): Promise<TemporaryFolder> {
  const random = randomBytes(8).toString('hex');
  const path = join(parent, prefix + random.slice(0, 6));
  const note = join(notesFolder(owner), random);
  try {
    await mkdir(notesFolder(owner), { recursive: true });
    await writeFile(note, path, { flush: true });
  } catch {
    // The user-data disk may be full while the target isn't; saving matters more than the note.
  }
  await mkdir(path).catch(async (error) => {
    await rm(note, { force: true }).catch(() => {});
    throw error;
  });
  return { path, remove: () => removeNoted(path, note).catch(() => {}) };
}

/** Whether a save into the folder could begin. The system's permissions alone don't tell. */
export async function canSaveInto(owner: Owner, folder: string): Promise<boolean> {
  try {
    await mkdir(folder, { recursive: true });
    const temporary = await makeTemporaryFolder(owner, folder);
    void temporary.remove();
    return true;
  } catch {
    return false;
  }
}

/** Removes the temporary folders of processes that died while saving. Call it at start-up. */
export async function removeAbandonedFolders(owner: Owner): Promise<void> {
  // Read before anything can be saved, so that no folder of this process is among them.
  const notes = existsSync(notesFolder(owner)) ? readdirSync(notesFolder(owner)) : [];
  for (const name of notes) {
    const note = join(notesFolder(owner), name);
    const path = await readFile(note, 'utf8').catch(() => '');
    const isWhole = basename(path).startsWith(prefix);
    if (isWhole) await releaseReservedNames(path).catch(() => {});
    await removeNoted(isWhole ? path : note, note).catch(() => {});
  }
}

/** The note is removed last, so that a failure is retried. A virus scanner may hold a file for seconds. */
async function removeNoted(path: string, note: string): Promise<void> {
  // A drive that is not there now may come back with the folder on it.
  if (!(await exists(dirname(path)))) return;
  await rm(path, { recursive: true, force: true, maxRetries: 10 });
  await rm(note, { force: true });
}
