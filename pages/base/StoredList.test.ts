/*
 * Runs StoredList on an in-memory storage that keeps a copy of itself after each change and can
 * refuse writes beyond a set size. The storage functions look up `values`, `states` and `room` at
 * each call, so a test swaps the stored data or the free space by assigning these variables.
 * Opening a new list on a recorded copy plays the part of a page that starts after a crash.
 */
import { beforeEach, expect, test } from 'vitest';
import { listLength, StoredList } from './StoredList';
import { enterSurroundings, type PageStorage, surroundings } from './surroundings';

/**
 * One item has about 5,028 characters. Six make a list of 30,175, which stays below the inline
 * limit of 32,000; seven make 35,204 and go into slots.
 */
const item = (id: number, note = '') => JSON.stringify({ id, note, body: 'x'.repeat(5_000) });
const items = (count: number) => Array.from({ length: count }, (_, id) => item(id));
const small = (id: number, note = '') => JSON.stringify({ id, note, body: 'x'.repeat(200) });
const manySmall = (count: number) => Array.from({ length: count }, (_, id) => small(id));
const length = (values: Map<string, string>) => [...values.values()].join('').length;

let values: Map<string, string>;
/** Storage after each single change: what a crash can leave. */
let states: Map<string, string>[];
/**
 * The largest total length of the stored values; keys aren't counted.
 */
let room: number;

const storage: PageStorage = {
  getItem: (key) => values.get(key) ?? null,
  key: (index) => [...values.keys()][index] ?? null,
  setItem(key, value) {
    // Measured on a copy, so a refused write leaves `values` as it was.
    if (room < Infinity && length(new Map(values).set(key, value)) > room)
      throw new Error('QuotaExceededError');
    states.push(new Map(values.set(key, value)));
  },
  removeItem(key) {
    values.delete(key);
    states.push(new Map(values));
  },
};

/**
 * A new list remembers nothing of earlier writes and knows only what storage holds.
 */
function open() {
  const list = new StoredList('list');
  return { list, texts: list.read().map((value) => JSON.stringify(value)) };
}

beforeEach(() => {
  [values, states, room] = [new Map(), [], Infinity];
  enterSurroundings(Object.create(surroundings, { storage: { value: storage } }));
});

/**
 * The rows cross both changes of layout in both directions: between one array and slots with 2 and
 * 10 large items, and between slots and groups with 499 and 502 small ones, around the bound of
 * 500.
 */
const CHANGES: [string, string[], string[]][] = [
  ['a short list grows long', items(2), items(10)],
  ['a long list becomes short', items(10), items(2)],
  ['two items change and one leaves', items(10), [item(9, 'a'), item(8, 'b'), ...items(7)]],
  ['a very long list grows and changes', manySmall(499), manySmall(502).with(60, small(60, 'a'))],
  ['a very long list shrinks', manySmall(502), manySmall(499)],
];

test.each(CHANGES)('a crash leaves the old or the new list, and no waste, when %s', (_, before, after) => {
  open().list.write(before);
  states = [];
  expect([open().list.write(after), open().texts]).toEqual([true, after]);
  // The loop variable is the shared `values`, so each pass puts storage back to one recorded
  // state. `splice(0)` detaches the recorded states first, as the writes in the loop push new
  // ones.
  for (values of states.splice(0)) {
    const { list, texts } = open();
    expect([before, after]).toContainEqual(texts);
    list.write([]);
    // Any slot that the crash left behind and the next write failed to remove would show up here
    // as an extra key.
    expect([...values]).toEqual([['list', '[]']]);
  }
});

test('a changed item that moves to the front costs no more in a very long list', () => {
  const { list } = open();
  const written = (count: number) => {
    const texts = manySmall(count);
    list.write(texts);
    states = [];
    const before = new Map(values);
    list.write([small(count / 2, 'a'), ...texts.toSpliced(count / 2, 1)]);
    expect(states.length).toBeLessThan(10);
    // Counts the values that are new or different after the write, each at its full length.
    return length(new Map([...values].filter(([key, text]) => before.get(key) !== text)));
  };
  expect(written(1_000)).toBeLessThan(written(200) * 1.5);
});

test('a write that finds room for only some of its items changes nothing', () => {
  const { list } = open();
  list.write(items(10));
  const before = new Map(values);
  // Enough for two more items of about 5,000 characters, but not for three.
  room = length(values) + 12_000;
  expect([list.write(items(13)), values]).toEqual([false, before]);
  expect([list.write(items(12)), open().texts]).toEqual([true, items(12)]);
});

test.each<[string, () => unknown]>([
  ['stored as one array', () => values.set('list', `[${items(10).join()}]`)],
  ['stored in slots', () => open().list.write(items(10))],
])('a long list %s can be emptied item by item without any free room', (_, arrange) => {
  arrange();
  const { list } = open();
  for (let count = 9; count >= 0; count -= 1) {
    // No step may need extra space, even for a moment. With six items left in slots, one array
    // would be short enough, but both copies don't fit, so the write has to leave the items in
    // their slots.
    room = length(values);
    expect([list.write(items(count)), open().texts]).toEqual([true, items(count)]);
  }
});

test('a short list is a plain array, and a missing item makes a long one unreadable', () => {
  const { list } = open();
  list.write(items(2));
  expect([...values]).toEqual([['list', `[${items(2).join()}]`]]);
  expect(listLength(items(2))).toBe(length(values));
  list.write(items(10));
  // Slots are numbered from 1, so this is the third of the ten items.
  values.delete('list:item:3');
  expect(open).toThrow();
});
