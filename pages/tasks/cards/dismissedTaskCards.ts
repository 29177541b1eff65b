import { recordsIn } from '../../../contracts/values/records';
import { type AccountScope, isCurrentAccountScope, scopedStorageKey } from '../../base/accountScope';
import { surroundings } from '../../base/surroundings';
import { writeIfRoom } from '../../base/writeIfRoom';

/** The cards that an account has closed. They stay hidden for two days; their tasks are untouched. */

const DISMISSED_TASK_CARDS_KEY = 'orvx.generation.dismissed.v1';
const HIDDEN_MS = 48 * 60 * 60_000;
const MAX_CARDS = 500;
const MAX_ID_LENGTH = 200;

interface DismissedCard {
  id: string;
  /** When it was closed. */
  at: number;
}

const isId = (value: unknown): value is string =>
  typeof value === 'string' && value !== '' && value.length <= MAX_ID_LENGTH;

/** Newest first, one per id. Unreadable data counts as empty. */
export function readDismissedTaskCards(scope: AccountScope, now: number): DismissedCard[] {
  if (!scope.accountScope) return [];
  try {
    const text = surroundings.storage.getItem(scopedStorageKey(DISMISSED_TASK_CARDS_KEY, scope));
    const newestFirst = recordsIn(JSON.parse(text ?? '[]'))
      .flatMap(({ id, at }) => (isId(id) && typeof at === 'number' ? { id, at } : []))
      .filter(({ at }) => at <= now && now - at <= HIDDEN_MS)
      .sort((a, b) => b.at - a.at);
    const seen = new Set<string>();
    return newestFirst.filter(({ id }) => !seen.has(id) && seen.add(id)).slice(0, MAX_CARDS);
  } catch {
    return [];
  }
}

export const dismissedTaskIds = (scope: AccountScope): ReadonlySet<string> =>
  new Set(readDismissedTaskCards(scope, surroundings.now()).map(({ id }) => id));

/** False when the card stays: the account has changed, or the storage is full. */
export function dismissTaskCard(id: string, scope: AccountScope): boolean {
  if (!isCurrentAccountScope(scope) || !isId(id)) return false;
  const now = surroundings.now();
  const others = readDismissedTaskCards(scope, now).filter((card) => card.id !== id);
  const cards = [{ id, at: now }, ...others].slice(0, MAX_CARDS);
  return writeIfRoom(scopedStorageKey(DISMISSED_TASK_CARDS_KEY, scope), JSON.stringify(cards));
}
