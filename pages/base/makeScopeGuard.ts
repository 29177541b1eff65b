import { currentAccountScope, isCurrentAccountScope } from './accountScope';

/**
 * Creates a check, to call after every await, that account, page and draft are unchanged. It fails permanently after a
 * sign-out, another sign-in or a failed extra condition.
 */
export function makeScopeGuard(accountScope?: string, ...stillHolds: (() => boolean)[]): () => boolean {
  const scope = currentAccountScope();
  return () =>
    isCurrentAccountScope(scope) &&
    (accountScope === undefined || scope.accountScope === accountScope) &&
    stillHolds.every((holds) => holds());
}
