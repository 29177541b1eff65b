import {
  closeSync,
  existsSync,
  fdatasync,
  fstatSync,
  fsyncSync,
  ftruncateSync,
  openSync,
  readdirSync,
  readFileSync,
  readSync,
  renameSync,
  rmSync,
  statfsSync,
  writeFileSync,
} from 'node:fs';
import { dirname, join } from 'node:path';
import { promisify } from 'node:util';
import type { PageStorage } from '../Desktop';

/** A key of page storage with its last value; null when it was removed. */
export type StoredEntry = [key: string, value: string | null];

const sync = promisify(fdatasync);
/** A larger file is written anew with the last value of each key alone. */
const roomyBytes = 32 << 20;
/** How long a write waits for the disk when no paid work asks for it earlier. */
const idleDelay = 1000;
/** With less room on its disk the browser may fail to open or write its storage, and then throws all of it away. */
const leastRoom = 50 << 20;
/** The last line, while the browser has everything too. */
const wholeMark = '\n"whole"';

/**
 * A second copy of what pages have stored, so that no crash, power cut or full disk loses it: the browser itself
 * writes such things only seconds later, and begins anew with nothing when its files can't be read or written.
 */
export class StorageJournal implements PageStorage {
  private readonly path: string;
  private file: number;
  /** Lines that a full disk has refused so far. */
  private refused = '';
  private unsaved = false;
  /** The last run ended in order, and the browser has everything too. */
  private readonly isWhole: boolean;
  private wasCrowded = false;
  private timer: NodeJS.Timeout | null = null;
  /** Once the disk has failed, this stays rejected: nothing paid may build on it. */
  private saving: Promise<void> = Promise.resolve();

  constructor(path: string) {
    this.path = path;
    const isNew = !existsSync(path);
    this.file = openSync(path, 'a+', 0o600);
    if (isNew) syncEntry(path);
    const end = Math.max(0, fstatSync(this.file).size - wholeMark.length);
    const lastLine = Buffer.alloc(wholeMark.length);
    readSync(this.file, lastLine, 0, lastLine.length, end);
    this.isWhole = lastLine.toString() === wholeMark;
    if (this.isWhole) ftruncateSync(this.file, end);
    this.noteRoom();
  }

  /** What must be put back at this start: nothing, or everything. */
  lost(): StoredEntry[] {
    return this.isWhole && !this.wasCrowded ? [] : this.entries();
  }

  entries(): StoredEntry[] {
    const last = new Map<string, string | null>();
    for (const line of readFileSync(this.path, 'utf8').split('\n')) {
      const entry = readEntry(line);
      if (entry) last.set(...entry);
    }
    return [...last];
  }

  /** Given to the system at once, so that it outlives this process. */
  record(key: string, value: string | null): void {
    const lines = this.refused + asLine([key, value]);
    try {
      writeFileSync(this.file, lines);
      this.refused = '';
    } catch {
      this.refused = lines;
    }
    this.unsaved = true;
    this.timer ??= setTimeout(() => this.saved().catch(() => {}), idleDelay).unref();
  }

  async saved(): Promise<void> {
    if (this.timer) clearTimeout(this.timer);
    this.timer = null;
    this.noteRoom();
    if (this.refused) {
      writeFileSync(this.file, this.refused);
      this.refused = '';
    }
    if (this.unsaved) {
      this.unsaved = false;
      this.saving = this.saving.then(() => sync(this.file));
      if (fstatSync(this.file).size > roomyBytes)
        this.saving = this.saving.then(() => this.rewrite(this.entries()));
    }
    await this.saving;
  }

  /** The browser has ended in order and written everything to `folder`, if there was always room. */
  browserEnded(folder: string): void {
    this.noteRoom();
    if (this.wasCrowded) return;
    for (const name of readdirSync(folder)) syncPath(join(folder, name));
    this.rewrite(
      this.entries().filter(([, value]) => value !== null),
      wholeMark,
    );
  }

  /** Looked at again and again: what the browser could not write once, it may never write. */
  private noteRoom(): void {
    const { bavail, bsize } = statfsSync(dirname(this.path));
    this.wasCrowded ||= bavail * bsize < leastRoom;
  }

  /** The old file stays when a full disk has no room for the new one beside it. */
  private rewrite(entries: StoredEntry[], end = ''): void {
    const draft = `${this.path}.new`;
    let file: number | undefined;
    try {
      file = openSync(draft, 'w', 0o600);
      writeFileSync(file, entries.map(asLine).join('') + end);
      fsyncSync(file);
      renameSync(draft, this.path);
    } catch {
      if (file !== undefined) closeSync(file);
      rmSync(draft, { force: true });
      return;
    }
    closeSync(this.file);
    this.file = file;
    syncEntry(this.path);
  }
}

function syncPath(path: string): void {
  const file = openSync(path, 'r');
  fsyncSync(file);
  closeSync(file);
}

/** A new file is safe only with its folder's list. Windows keeps that by itself. */
function syncEntry(path: string): void {
  if (process.platform !== 'win32') syncPath(dirname(path));
}

/** The break stands before the line, so that one which was cut off spoils none that follows. */
const asLine = (entry: StoredEntry) => `\n${JSON.stringify(entry)}`;

function readEntry(line: string): StoredEntry | null {
  try {
    const entry = JSON.parse(line);
    return Array.isArray(entry) && typeof entry[0] === 'string' ? (entry as StoredEntry) : null;
  } catch {
    // The last line of a run that was cut off, or an empty one.
    return null;
  }
}
