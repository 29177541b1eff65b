import type { ChromiumPage } from '../windows/ChromiumPage';
import type { StoredEntry } from './StorageJournal';

/**
 * Puts back what the browser had not written when it was cut off. Done in an empty document of the same origin,
 * so that the first page finds everything as it was.
 */
export async function restoreStorage(
  page: ChromiumPage,
  emptyPage: URL,
  entries: StoredEntry[],
): Promise<void> {
  await page.load(emptyPage.href);
  const storageId = { storageKey: `${emptyPage.origin}/`, isLocalStorage: true };
  const { session } = page;
  // All old values go first: beside them, new ones might find no room, and would be refused without a word.
  const removed = entries.map(([key]) => session.send('DOMStorage.removeDOMStorageItem', { storageId, key }));
  const set = entries.map(([key, value]) =>
    value === null ? null : session.send('DOMStorage.setDOMStorageItem', { storageId, key, value }),
  );
  await Promise.all([...removed, ...set]);
}
