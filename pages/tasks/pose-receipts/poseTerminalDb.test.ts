/*
 * Checks that reading all receipts survives a closed connection and crosses the boundaries between
 * parts. The first test uses a hand-made database that it can close, the second an in-memory
 * IndexedDB.
 */
import { IDBFactory, IDBKeyRange } from 'fake-indexeddb';
import { afterEach, expect, test, vi } from 'vitest';
import { openTestPage } from '../../api/testing/openTestPage';
import type { PoseTerminalReceipt } from './PoseTerminalReceipt';
import { poseTerminalDb } from './poseTerminalDb';

afterEach(() => vi.unstubAllGlobals());

async function storedKeys(): Promise<string[]> {
  const keys: string[] = [];
  for await (const { key } of poseTerminalDb().readAll()) keys.push(key);
  return keys;
}

/** Answers as the browser does: once the caller has set its listeners. */
function answered(result: unknown) {
  const request = { result, onsuccess: () => {} };
  queueMicrotask(() => request.onsuccess());
  return request;
}

test('receipts can be read again after the browser has closed its database', async () => {
  const databases: { isClosed: boolean; onclose?: () => void }[] = [];
  const open = () => {
    const database = {
      isClosed: false,
      transaction() {
        if (this.isClosed) throw new DOMException('The database connection is closing.', 'InvalidStateError');
        return { objectStore: () => ({ getAll: () => answered([]) }) };
      },
    };
    databases.push(database);
    return answered(database);
  };
  vi.stubGlobal('indexedDB', { open });
  vi.stubGlobal('IDBKeyRange', IDBKeyRange);
  await storedKeys();
  const [database] = databases;
  Object.assign(database ?? {}, { isClosed: true });
  // `poseTerminalDb` has put this handler on the database. Calling it drops the cached connection,
  // so the next read opens a second database that isn't closed.
  database?.onclose?.();
  expect(await storedKeys()).toEqual([]);
});

test('however many receipts there are, each is read once', async () => {
  openTestPage();
  vi.stubGlobal('indexedDB', new IDBFactory());
  vi.stubGlobal('IDBKeyRange', IDBKeyRange);
  // 400 is two full parts of 200, so a third, empty read ends the loop. Numbers of equal length
  // keep key order the same as writing order.
  const keys = Array.from({ length: 400 }, (_, index) => `["actor-7","domestic","${1000 + index}"]`);
  for (const key of keys) await poseTerminalDb().put({ key } as PoseTerminalReceipt);
  // The first part ends at 1199; a bound that included its start would return that key twice.
  expect(await storedKeys()).toEqual(keys);
});
