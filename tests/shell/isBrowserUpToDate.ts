import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { readJournal } from '../../desktop/storage/readJournal';
import { holdsWrites } from '../../desktop/storage/StorageJournal';

/** On a busy machine the browser may exit without its last writes of page storage. Then only the journal has them. */
export function isBrowserUpToDate(userData: string): boolean {
  const { writes } = readJournal(readFileSync(join(userData, 'page-storage.journal'), 'utf8'));
  return holdsWrites(join(userData, 'browser/Default/Local Storage/leveldb'), writes);
}
