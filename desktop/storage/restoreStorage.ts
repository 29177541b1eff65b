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
  await Promise.all(
    entries.map(([key, value]) =>
      value === null
        ? page.session.send('DOMStorage.removeDOMStorageItem', { storageId, key })
        : page.session.send('DOMStorage.setDOMStorageItem', { storageId, key, value }),
    ),
  );
}
