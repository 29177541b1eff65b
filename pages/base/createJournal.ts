import { UserRefusal } from '../../contracts/errors/customerMessage';
import { frozen } from '../../contracts/values/records';
import {
  type AccountScope,
  currentAccountScope,
  isCurrentAccountScope,
  scopedStorageKey,
} from './accountScope';
import { pageWide, surroundings } from './surroundings';
import { writeVerified } from './writeVerified';

export interface JournalOptions<Entry> {
  /** A string gets the usual account suffix. A function must put the account into the key itself. */
  key: string | ((scope: AccountScope) => string);
  /** Unique within the journal. */
  idOf(entry: Entry): string;
  /** Returns false or throws for a malformed entry. Stored JSON is passed as it is, so check every field. */
  validate(entry: Entry, scope: AccountScope): unknown;
  limit: { characters: number; entries?: number };
  /** Thrown as `UserRefusal`s. */
  messages: { unreadable: string; full: string; notSaved: string; accountSwitched: string };
}

/** Entries are frozen. Every change returns the list as stored, or throws and must stop the caller's step. */
export interface Journal<Entry> {
  /** Empty while nobody is signed in. One bad entry refuses all: an unseen request could be sent again. */
  read(scope?: AccountScope): Entry[];
  /** Replaces the whole list. */
  write(entries: readonly Entry[], scope: AccountScope): Entry[];
  /** Appends the entry, or replaces the one with its id in place. */
  put(entry: Entry, scope: AccountScope): Entry[];
  remove(ids: readonly string[], scope: AccountScope): Entry[];
}

/** The last text read or written under each key, so that unchanged entries are validated only once. */
const cache = pageWide(() => new Map<string, { text: string; entries: readonly unknown[] }>());

/**
 * A per-account list of paid requests in page storage, stored as a JSON array. Each write is read back, and no entry
 * is ever dropped to make room. Changes take the scope that the caller's operation started with.
 */
export function createJournal<Entry>(options: JournalOptions<Entry>): Journal<Entry> {
  const { idOf, validate, limit, messages } = options;
  const keyOf = (scope: AccountScope) =>
    typeof options.key === 'string' ? scopedStorageKey(options.key, scope) : options.key(scope);
  const hasDuplicates = (entries: readonly Entry[]) => new Set(entries.map(idOf)).size < entries.length;

  function validated(entry: Entry, scope: AccountScope): Entry {
    if (validate(entry, scope) === false) throw new UserRefusal(messages.notSaved);
    return entry;
  }

  function read(scope = currentAccountScope()): Entry[] {
    const key = keyOf(scope);
    if (!scope.accountScope) return [];
    try {
      const text = surroundings.storage.getItem(key) ?? '[]';
      const cached = cache().get(key);
      if (cached?.text === text) return [...cached.entries] as Entry[];
      const stored: Entry[] = frozen(JSON.parse(text));
      const entries = stored.map((entry) => validated(entry, scope));
      if (hasDuplicates(entries)) throw new Error('Duplicate id');
      cache().set(key, { text, entries });
      return [...entries];
    } catch (cause) {
      throw new UserRefusal(messages.unreadable, { cause });
    }
  }

  function write(entries: readonly Entry[], scope: AccountScope): Entry[] {
    if (!isCurrentAccountScope(scope)) throw new UserRefusal(messages.accountSwitched);
    // Also refuses to overwrite a list that can't be read.
    const before = read(scope);
    const stored = entries.map((entry) =>
      before.includes(entry) ? entry : validated(frozen(JSON.parse(JSON.stringify(entry))), scope),
    );
    if (hasDuplicates(stored)) throw new UserRefusal(messages.notSaved);
    const text = JSON.stringify(stored);
    const isOverLimit = text.length > limit.characters || stored.length > (limit.entries ?? Infinity);
    // A list that is over the limit can still shrink.
    if (isOverLimit && stored.length >= before.length) throw new UserRefusal(messages.full);
    const key = keyOf(scope);
    writeVerified(key, text, messages.notSaved);
    cache().set(key, { text, entries: stored });
    return [...stored];
  }

  return {
    read,
    write,
    put(entry, scope) {
      const entries = read(scope);
      const index = entries.findIndex((other) => idOf(other) === idOf(entry));
      entries[index < 0 ? entries.length : index] = entry;
      return write(entries, scope);
    },
    remove: (ids, scope) =>
      write(
        read(scope).filter((entry) => !ids.includes(idOf(entry))),
        scope,
      ),
  };
}
