import { asPlainObject } from '../../contracts/values/records';
import { pageWide, surroundings } from './surroundings';

/**
 * Identifies the current account and sign-in. Each sign-in and sign-out creates a new record; after an await, code
 * compares its record by identity and stops if it is no longer current.
 */
export interface AccountScope {
  /** "actor-" and the account's id; empty while nobody is signed in. */
  readonly accountScope: string;
  readonly generation: number;
  /** When it began. */
  readonly since: number;
}

let current: AccountScope = { accountScope: '', generation: 0, since: 0 };

export function accountScopeOf(account: unknown): string {
  const id = asPlainObject(account).actor_user_id;
  return typeof id === 'number' && Number.isSafeInteger(id) && id > 0 ? `actor-${id}` : '';
}

export const currentAccountScope = (): AccountScope => current;

/** Without an account: nobody is signed in any more. */
export function beginAccountScope(account?: unknown): AccountScope {
  current = {
    accountScope: accountScopeOf(account),
    generation: current.generation + 1,
    since: surroundings.now(),
  };
  return current;
}

export const isCurrentAccountScope = (scope: AccountScope): boolean =>
  scope.accountScope !== '' && scope === current;

/** The page-storage key under which an account keeps its own data. */
export const scopedStorageKey = <Key extends string>(
  key: Key,
  scope: Pick<AccountScope, 'accountScope'> = current,
): `${Key}:account:${string}` => `${key}:account:${scope.accountScope || 'unclaimed-session'}`;

/**
 * One value for each account, which lasts as long as the window: what a request brings after the next sign-in reaches
 * the page that is open then.
 */
export function accountWide<Value>(make: () => Value): () => Value {
  const values = pageWide(() => new Map<string, Value>());
  return () => {
    const { accountScope } = current;
    const value = values().get(accountScope) ?? make();
    values().set(accountScope, value);
    return value;
  };
}

const ownerOfId = pageWide(() => new Map<string, string>());

export function bindIdToAccountScope(id: string, accountScope = current.accountScope): void {
  if (accountScope) ownerOfId().set(id, accountScope);
}

/** The lines of a batch are named after it, "…-1", "…-2", and only the batch may be bound. */
export function boundAccountScopeOfId(id: string): string {
  for (let name = id; ; name = name.replace(/-\d+$/, '')) {
    const owner = ownerOfId().get(name);
    if (owner) return owner;
    if (!/-\d+$/.test(name)) return '';
  }
}

export const taskAccountScope = (task: { id: string; storageAccountScope?: string }): string =>
  task.storageAccountScope || boundAccountScopeOfId(task.id) || current.accountScope;
