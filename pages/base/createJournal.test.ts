/*
 * Tests a journal with very small limits on an in-memory storage. Before each test, account 1
 * signs in anew and its list holds the single entry `a`. The journal is created once and its
 * snapshots outlast a test, but a snapshot is reused only while the stored text still equals what
 * it last read or wrote.
 */
import { beforeEach, expect, test } from 'vitest';
import { beginAccountScope, currentAccountScope } from './accountScope';
import { createJournal } from './createJournal';
import { enterSurroundings, type PageStorage, surroundings } from './surroundings';

const KEY = 'orvx.test:account:actor-1';
const journal = createJournal<{ id: string; note?: string }>({
  key: 'orvx.test',
  idOf: ({ id }) => id,
  // A stored null makes the destructuring throw, which the journal reports as unreadable just like
  // a false result.
  validate: ({ id }) => typeof id === 'string' && id !== '',
  limit: { characters: 100, entries: 2 },
  messages: { unreadable: 'unreadable', full: 'full', notSaved: 'not saved', accountSwitched: 'switched' },
});

let values: Map<string, string>;
let storage: PageStorage;
beforeEach(() => {
  values = new Map([[KEY, '[{"id":"a"}]']]);
  storage = {
    getItem: (key) => values.get(key) ?? null,
    setItem: (key, value) => void values.set(key, value),
    removeItem: (key) => void values.delete(key),
    key: (index) => [...values.keys()][index] ?? null,
  };
  enterSurroundings(Object.create(surroundings, { storage: { value: storage } }));
  beginAccountScope({ actor_user_id: 1 });
});

test('adds, replaces in place and removes, separately for each account', () => {
  const scope = currentAccountScope();
  journal.put({ id: 'b' }, scope);
  journal.put({ id: 'a', note: 'sent' }, scope);
  // `a` keeps its first place although it was put last, because its id was already in the list.
  expect(values.get(KEY)).toBe('[{"id":"a","note":"sent"},{"id":"b"}]');
  expect(journal.remove(['a'], scope)).toEqual([{ id: 'b' }]);
  expect(journal.read(beginAccountScope({ actor_user_id: 2 }))).toEqual([]);
});

const failWrites = () => {
  // Changes only this test's storage object; `beforeEach` builds another.
  storage.setItem = () => {
    throw new Error('quota');
  };
};

// Each row gives a preparation, the entries to write and the expected message. Where the entries
// are empty, the write would remove `a`, so neither limit can be the reason for the refusal.
test.each<[string, () => unknown, { id: string; note?: string }[], string]>([
  ['broken JSON', () => values.set(KEY, '[{'), [], 'unreadable'],
  ['a stored value that is no list', () => values.set(KEY, '{}'), [], 'unreadable'],
  ['an invalid stored entry', () => values.set(KEY, '[{"id":"a"},null]'), [], 'unreadable'],
  ['a stored duplicate', () => values.set(KEY, '[{"id":"a"},{"id":"a"}]'), [], 'unreadable'],
  ['too many entries', () => {}, [{ id: 'a' }, { id: 'b' }, { id: 'c' }], 'full'],
  ['too many characters', () => {}, [{ id: 'b', note: 'x'.repeat(100) }], 'full'],
  ['an invalid entry', () => {}, [{ id: '' }], 'not saved'],
  ['a duplicate', () => {}, [{ id: 'b' }, { id: 'b' }], 'not saved'],
  ['storage that throws', failWrites, [], 'not saved'],
  ['storage that loses the write', () => Object.assign(storage, { setItem() {} }), [], 'not saved'],
  ['a new sign-in', () => beginAccountScope({ actor_user_id: 1 }), [], 'switched'],
])('refuses a write and keeps the stored list: %s', (_, arrange, entries, message) => {
  // Taken before `arrange`, so that the sign-in in the last row makes it outdated, even for the
  // same account.
  const scope = currentAccountScope();
  arrange();
  // Read after `arrange`, since some rows replace the stored text themselves.
  const before = values.get(KEY);
  expect(() => journal.write(entries, scope)).toThrow(message);
  expect(values.get(KEY)).toBe(before);
});

test('a full list records the outcomes of its requests, and can shrink', () => {
  // Set directly in storage, because the journal would refuse to add four entries with a limit of
  // two.
  values.set(KEY, JSON.stringify([...'abcd'].map((id) => ({ id }))));
  const outcome = { id: 'a', note: 'x'.repeat(100) };
  // The entry alone exceeds 100 characters, but its id is already stored, and the limits apply
  // only to a write that adds an id.
  expect(journal.put(outcome, currentAccountScope())).toContainEqual(outcome);
  expect(journal.remove(['a'], currentAccountScope())).toHaveLength(3);
});
