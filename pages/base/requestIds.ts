import { accountScopeOf, bindIdToAccountScope, currentAccountScope } from './accountScope';
import { surroundings } from './surroundings';

export const randomUuid = (): string => surroundings.randomUuid();

/**
 * The identity of a request from the moment it is stored: by it, a request whose fate is unknown is found
 * again instead of being sent twice. It belongs to the account that is signed in, or to the given one.
 */
export function makeClientRequestId(prefix: string, account?: unknown): string {
  const id = `${prefix}-${surroundings.now()}-${randomUuid().slice(0, 8)}`;
  bindIdToAccountScope(id, account ? accountScopeOf(account) : currentAccountScope().accountScope);
  return id;
}
