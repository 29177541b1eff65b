import { afterEach, expect, test, vi } from 'vitest';
import { poseTerminalDb } from './poseTerminalDb';

afterEach(() => vi.unstubAllGlobals());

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
  await poseTerminalDb().readAll();
  const [database] = databases;
  Object.assign(database ?? {}, { isClosed: true });
  database?.onclose?.();
  expect(await poseTerminalDb().readAll()).toEqual([]);
});
