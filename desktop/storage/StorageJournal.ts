import {
  appendFileSync,
  closeSync,
  existsSync,
  fdatasync,
  fsyncSync,
  openSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statfsSync,
  statSync,
  truncateSync,
  writeFileSync,
} from 'node:fs';
import { dirname, join } from 'node:path';
import { promisify } from 'node:util';
import type { StoredEntry, StoredState } from '../calls/messages';
import type { PageStorage } from '../Desktop';
import { retryWhileHeld } from '../system/retryWhileHeld';
import { browserCounter, counterLine, entryLine, readJournal } from './readJournal';

const sync = promisify(fdatasync);
/** By this much a file may outgrow twice its compact size. Compacting keeps the host busy for a moment. */
const roomyBytes = 8 << 20;
/**
 * How many removed keys a compact file still names. The browser may write a removal to disk hours later, and a restore
 * must repeat it. Lists remove a key with every change, so all of them would fill the file.
 */
const keptRemovals = 50_000;
/** How long a write may stay unsynced when no paid request needs it sooner. */
const idleDelay = 1000;
/** With less free space the browser may fail to open or write its storage, and then discards all of it. */
const leastRoom = 50 << 20;
/** The last line of the file while the browser's storage is up to date too. */
const wholeMark = '\n"whole"';

/**
 * A second copy of page storage that survives crashes, power cuts and a full disk. The browser writes its storage
 * seconds late, and starts empty when it can't read or write its files. The file isn't kept open, because Windows can't
 * replace an open file.
 */
export class StorageJournal implements PageStorage {
  private readonly path: string;
  /** Entries that the disk has refused so far. Last values only, since a disk may stay full for days. */
  private readonly refused = new Map<string, string | null>();
  /** The write counter that belongs after them. */
  private refusedWrites: number | null = null;
  /** The highest write counter so far. */
  private writes = 0;
  private unsaved = false;
  /** Of the file when it was last compacted. */
  private compactBytes = 0;
  /** The file's text until this run changes it. Another program may have locked the file when the page asks for it. */
  private textAtStart: string | null;
  /** The last run ended cleanly, and the browser's storage is up to date. */
  private readonly isWhole: boolean;
  private wasCrowded = false;
  private isInUse = false;
  private timer: NodeJS.Timeout | null = null;
  /** Stays rejected after a disk failure, so that no paid request relies on the journal. */
  private saving: Promise<void> = Promise.resolve();

  constructor(path: string) {
    this.path = path;
    const isNew = !existsSync(path);
    closeSync(openSync(path, 'a', 0o600));
    if (isNew) syncEntry(path);
    const text = readFileSync(path, 'utf8');
    this.isWhole = text.endsWith(wholeMark);
    if (this.isWhole) truncateSync(path, statSync(path).size - wholeMark.length);
    this.textAtStart = this.isWhole ? text.slice(0, -wholeMark.length) : text;
    this.noteRoom();
  }

  /** If the browser starts with this write counter, both copies are equal. Null when they must be compared. */
  trustedWrites(): number | null {
    if (!this.isWhole || this.wasCrowded) return null;
    const { writes, isDamaged } = this.read();
    this.writes = writes;
    return writes > 0 && !isDamaged ? writes : null;
  }

  /**
   * What the browser must take from the journal: nothing if it is newer. Null once this run has used its storage, unless
   * that was emptied since.
   */
  takeRestore(browserWrites: number): StoredState | null {
    if (this.isInUse && browserWrites > 0) return null;
    this.isInUse = true;
    const { entries, writes } = this.read(browserWrites);
    this.writes = writes;
    return { entries: browserWrites > writes ? [] : [...entries, ...this.refused], writes };
  }

  /**
   * Replaces the journal's content with the browser's. The counter is written last, so an interrupted repair is
   * repeated.
   */
  adopt({ entries, writes }: StoredState): void {
    const { entries: known, isDamaged } = this.read();
    const before = new Map(known);
    const after = new Map(entries);
    const changes = [...new Set([...before.keys(), ...after.keys()])]
      .map((key): StoredEntry => [key, after.get(key) ?? null])
      .filter(([key, value]) => isDamaged || before.get(key) !== value);
    this.append(changes, writes);
  }

  record(key: string, value: string | null, writes: number): void {
    this.isInUse = true;
    this.append([[key, value]], writes);
  }

  private read(browserWrites?: number) {
    return readJournal(this.textAtStart ?? readFileSync(this.path, 'utf8'), browserWrites);
  }

  /** Written synchronously, so that it survives a crash of this process. */
  private append(entries: StoredEntry[], writes: number): void {
    this.textAtStart = null;
    for (const entry of entries) this.refused.set(...entry);
    // A lower number means that the browser's storage was emptied. The journal stays ahead of it, so that the next start
    // puts the lost records back.
    this.writes = Math.max(writes, this.writes + 1);
    this.refusedWrites = this.writes;
    try {
      this.writeRefused();
    } catch {
      // `saved` tries again, and reports the failure.
    }
    this.unsaved = true;
    this.timer ??= setTimeout(() => this.saved().catch(() => {}), idleDelay).unref();
  }

  private writeRefused(): void {
    if (this.refusedWrites === null) return;
    const { size } = statSync(this.path);
    try {
      appendFileSync(this.path, [...this.refused].map(entryLine).join('') + counterLine(this.refusedWrites));
    } catch (error) {
      // The part that fitted is removed, or repeated attempts would use up whatever space the user frees.
      truncateSync(this.path, size);
      throw error;
    }
    this.refused.clear();
    this.refusedWrites = null;
  }

  async saved(): Promise<void> {
    if (this.timer) clearTimeout(this.timer);
    this.timer = null;
    this.noteRoom();
    await retryWhileHeld(() => this.writeRefused());
    if (this.unsaved) {
      // Opened here, because only a failed sync is final.
      const file = await retryWhileHeld(() => openSync(this.path, 'r+'));
      this.unsaved = false;
      this.saving = this.saving.then(() => sync(file)).finally(() => closeSync(file));
      if (statSync(this.path).size > roomyBytes + 2 * this.compactBytes)
        this.saving = this.saving.then(() => this.compact());
    }
    await this.saving;
  }

  /**
   * Called after a clean exit of the browser, whose storage is in `folder`. If its last writes are missing there, the
   * next start must still know which keys were removed.
   */
  browserEnded(folder: string): void {
    this.noteRoom();
    if (this.wasCrowded) return;
    this.writeRefused();
    for (const name of readdirSync(folder)) syncPath(join(folder, name), 'r+');
    const { entries, writes } = this.read();
    if (holdsWrites(folder, writes))
      this.rewrite({ entries: entries.filter(([, value]) => value !== null), writes }, wholeMark);
    else this.compact();
  }

  /** Checked repeatedly: the browser may never retry a write that failed. */
  private noteRoom(): void {
    const { bavail, bsize } = statfsSync(dirname(this.path));
    this.wasCrowded ||= bavail * bsize < leastRoom;
  }

  private compact(): void {
    let state: StoredState;
    try {
      state = this.read();
    } catch {
      // Another program has locked the file. The next save tries again.
      return;
    }
    const { entries, writes } = state;
    let removals = entries.filter(([, value]) => value === null).length;
    this.rewrite({
      entries: entries.filter(([, value]) => value !== null || removals-- <= keptRemovals),
      writes,
    });
    this.compactBytes = statSync(this.path).size;
  }

  /** The old file stays when a full disk has no room for the new one beside it, or while another program reads it. */
  private rewrite({ entries, writes }: StoredState, end = ''): void {
    const draft = `${this.path}.new`;
    try {
      const file = openSync(draft, 'w', 0o600);
      try {
        writeFileSync(file, entries.map(entryLine).join('') + counterLine(writes) + end);
        fsyncSync(file);
        // Not closed yet: virus scanners read a new file as soon as it is, and then it can't be renamed.
        renameSync(draft, this.path);
      } finally {
        closeSync(file);
      }
    } catch {
      removeDraft(draft);
      return;
    }
    syncEntry(this.path);
  }
}

/** Whether the browser's files in this folder have its storage as it was at this write counter. */
export const holdsWrites = (folder: string, writes: number): boolean =>
  readdirSync(folder).some((name) => readFileSync(join(folder, name)).includes(browserCounter(writes)));

/** The next draft replaces one that can't be removed now. */
function removeDraft(draft: string): void {
  try {
    rmSync(draft, { force: true });
  } catch {
    // Another program reads it.
  }
}

/** Windows syncs a file only through a writable handle; a folder can't be opened for writing. */
function syncPath(path: string, flags: 'r' | 'r+'): void {
  const file = openSync(path, flags);
  try {
    fsyncSync(file);
  } finally {
    closeSync(file);
  }
}

/** A new file is durable only once its folder is synced. Windows does that itself. */
function syncEntry(path: string): void {
  if (process.platform !== 'win32') syncPath(dirname(path), 'r');
}
