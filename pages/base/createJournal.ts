import { UserRefusal } from '../../contracts/errors/customerMessage';
import { frozen } from '../../contracts/values/records';
import type { StoredKey } from '../../contracts/values/storedKeys';
import {
  type AccountScope,
  currentAccountScope,
  isCurrentAccountScope,
  scopedStorageKey,
} from './accountScope';
import { listLength, StoredList } from './StoredList';
import { writeJournal } from './storageReserve';
import { pageWide } from './surroundings';

/** Thrown with `notSaved`. */
export class JournalNotSaved extends UserRefusal {}

export interface JournalOptions<Entry> {
  /** A string gets the usual account suffix. A function must put the account into the key itself. */
  key: StoredKey | ((scope: AccountScope) => StoredKey);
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
  /**
   * For a sent request that the service has refused, also once its account has signed out: replaces its entry, or
   * removes it. The account's next sign-in would wait for a request that can't arrive.
   */
  endRefused(id: string, scope: AccountScope, change?: (entry: Entry) => Entry): void;
}

interface Snapshot<Entry> {
  list: StoredList;
  /** The entries in their order, each with its JSON text. */
  texts: Map<Entry, string>;
}

/** What was last read or written under each key, so that unchanged entries are validated and serialised only once. */
const snapshots = pageWide(() => new Map<string, Snapshot<unknown>>());

/**
 * A per-account list of paid requests in page storage, kept as a `StoredList`. Each write is read back, and no entry
 * is ever dropped to make room. Changes take the scope that the caller's operation started with.
 */
export function createJournal<Entry>(options: JournalOptions<Entry>): Journal<Entry> {
  const { idOf, validate, limit, messages } = options;
  const keyOf = (scope: AccountScope) =>
    typeof options.key === 'string' ? scopedStorageKey(options.key, scope) : options.key(scope);
  const hasDuplicates = (entries: readonly Entry[]) => new Set(entries.map(idOf)).size < entries.length;

  function validated(entry: Entry, scope: AccountScope): Entry {
    if (validate(entry, scope) === false) throw new JournalNotSaved(messages.notSaved, { reason: 'storage' });
    return entry;
  }

  function load(scope: AccountScope): Snapshot<Entry> {
    const key = keyOf(scope);
    try {
      const known = snapshots().get(key);
      if (known && !known.list.isStale) return known as Snapshot<Entry>;
      const list = new StoredList(key);
      const entries = (list.read() as Entry[]).map((entry) => validated(frozen(entry), scope));
      if (hasDuplicates(entries)) throw new Error('Duplicate id');
      const snapshot = { list, texts: new Map(entries.map((entry) => [entry, JSON.stringify(entry)])) };
      snapshots().set(key, snapshot);
      return snapshot;
    } catch (cause) {
      throw new UserRefusal(messages.unreadable, { cause, reason: 'storage' });
    }
  }

  function read(scope = currentAccountScope()): Entry[] {
    return scope.accountScope ? [...load(scope).texts.keys()] : [];
  }

  function write(entries: readonly Entry[], scope: AccountScope): Entry[] {
    if (!isCurrentAccountScope(scope)) throw new UserRefusal(messages.accountSwitched);
    return store(entries, scope);
  }

  function store(entries: readonly Entry[], scope: AccountScope): Entry[] {
    // Also refuses to overwrite a list that can't be read.
    const snapshot = load(scope);
    const next = entries.map((entry): [Entry, string] => {
      const known = snapshot.texts.get(entry);
      const text = known ?? JSON.stringify(entry);
      return [known ? entry : validated(frozen(JSON.parse(text)), scope), text];
    });
    const stored = next.map(([entry]) => entry);
    const texts = next.map(([, text]) => text);
    if (hasDuplicates(stored)) throw new JournalNotSaved(messages.notSaved, { reason: 'storage' });
    const knownIds = new Set([...snapshot.texts.keys()].map(idOf));
    const addsRequest = stored.some((entry) => !knownIds.has(idOf(entry)));
    const isOverLimit = listLength(texts) > limit.characters || stored.length > (limit.entries ?? Infinity);
    // Only for new requests: those in the list grow by their task ids and results, or they could never end.
    if (isOverLimit && addsRequest) throw new UserRefusal(messages.full, { reason: 'storage' });
    if (!writeJournal(addsRequest, () => snapshot.list.write(texts)))
      throw new JournalNotSaved(messages.notSaved, { reason: 'storage' });
    snapshot.texts = new Map(next);
    return stored;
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
    endRefused(id, scope, change) {
      const entries = read(scope);
      const index = entries.findIndex((entry) => idOf(entry) === id);
      const [refused] = entries.slice(index, index + 1);
      if (index < 0 || !refused) return;
      entries.splice(index, 1, ...(change ? [change(refused)] : []));
      store(entries, scope);
    },
  };
}
