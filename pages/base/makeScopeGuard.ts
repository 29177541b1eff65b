import { currentAccountScope, isCurrentAccountScope } from './accountScope';

/**
 * "Still the same account, page and draft?", to be asked after every wait. Made when the work starts; a sign-out
 * or another sign-in ends it for good, and so does any further condition that fails.
 */
export function makeScopeGuard(accountScope?: string, ...stillHolds: (() => boolean)[]): () => boolean {
  const scope = currentAccountScope();
  return () =>
    isCurrentAccountScope(scope) &&
    (accountScope === undefined || scope.accountScope === accountScope) &&
    stillHolds.every((holds) => holds());
}
