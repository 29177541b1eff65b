import { accountScopeOf, bindIdToAccountScope, currentAccountScope } from './accountScope';
import { surroundings } from './surroundings';

export const randomUuid = (): string => surroundings.randomUuid();

/**
 * Creates the id by which a request with unknown outcome is looked up instead of resent. The id is bound to the given
 * account, else to the current one.
 */
export function makeClientRequestId(prefix: string, account?: unknown): string {
  const id = `${prefix}-${surroundings.now()}-${randomUuid().slice(0, 8)}`;
  bindIdToAccountScope(id, account ? accountScopeOf(account) : currentAccountScope().accountScope);
  return id;
}
