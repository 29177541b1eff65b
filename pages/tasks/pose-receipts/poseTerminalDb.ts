import { UserRefusal } from '../../../contracts/errors/customerMessage';
import { pageWide } from '../../base/surroundings';
import type { PoseTerminalReceipt } from './PoseTerminalReceipt';

const DATABASE = 'orvx-pose-legacy-terminal-v1';
const STORE = 'receipts';
/** Years of daily work leave tens of thousands, and the page stands still while a part is decoded. */
const READ_AT_ONCE = 200;

export interface PoseTerminalDb {
  readAll(): AsyncIterable<PoseTerminalReceipt>;
  read(key: string): Promise<PoseTerminalReceipt | undefined>;
  /** Resolves when the record is on disk. */
  put(receipt: PoseTerminalReceipt): Promise<void>;
}

const resultOf = <Result>(request: IDBRequest<Result>, failure: string) =>
  new Promise<Result>((resolve, reject) => {
    request.onsuccess = () => resolve(request.result);
    request.onerror = () => reject(new UserRefusal(failure, { cause: request.error }));
  });

async function openPoseTerminalDb(): Promise<IDBDatabase> {
  if (!globalThis.indexedDB) throw new UserRefusal('本地终态记录存储不可用');
  const request = indexedDB.open(DATABASE, 1);
  request.onupgradeneeded = () => {
    if (!request.result.objectStoreNames.contains(STORE))
      request.result.createObjectStore(STORE, { keyPath: 'key' });
  };
  return resultOf(request, '本地终态记录无法打开');
}

/** The page's one connection, opened on first use. The simulation replaces its methods. */
export const poseTerminalDb = pageWide((): PoseTerminalDb => {
  let connection: Promise<IDBDatabase> | undefined;
  const forget = () => {
    connection = undefined;
  };
  function open(): Promise<IDBDatabase> {
    connection ??= openPoseTerminalDb().then(
      // The browser closes it when the storage behind it fails or is cleared.
      (database) => Object.assign(database, { onclose: forget }),
      (error) => {
        forget();
        throw error;
      },
    );
    return connection;
  }
  const read = async <Result>(ask: (store: IDBObjectStore) => IDBRequest<Result>) =>
    resultOf(ask((await open()).transaction(STORE).objectStore(STORE)), '本地终态记录读取失败');
  return {
    async *readAll() {
      let last = '';
      let part: PoseTerminalReceipt[];
      do {
        const others = IDBKeyRange.lowerBound(last, true);
        part = await read((store) => store.getAll(others, READ_AT_ONCE));
        yield* part;
        last = part.at(-1)?.key ?? '';
      } while (part.length === READ_AT_ONCE);
    },
    read: (key) => read((store) => store.get(key)),
    async put(receipt) {
      // The journal entry is removed next, so the receipt must survive a power cut.
      const transaction = (await open()).transaction(STORE, 'readwrite', { durability: 'strict' });
      transaction.objectStore(STORE).put(receipt);
      await new Promise((resolve, reject) => {
        const fail = (message: string) => () =>
          reject(new UserRefusal(message, { cause: transaction.error }));
        transaction.oncomplete = resolve;
        transaction.onerror = fail('本地终态记录保存失败');
        transaction.onabort = fail('本地终态记录保存中断');
      });
    },
  };
});
