import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { readJournal } from '../../desktop/storage/readJournal';

/** On a busy machine the browser may exit without its last writes of page storage. Then only the journal has them. */
export function isBrowserUpToDate(userData: string): boolean {
  const { writes } = readJournal(readFileSync(join(userData, 'page-storage.journal'), 'utf8'));
  const counter = String(writes).padStart(15, '0');
  const folder = join(userData, 'browser/Default/Local Storage/leveldb');
  return readdirSync(folder).some((name) => readFileSync(join(folder, name)).includes(counter));
}
