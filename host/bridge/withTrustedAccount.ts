import type { CallSender } from '../../desktop/Desktop';
import type { AccountSnapshot, TrustedSession } from '../cloud/platformAccountSession';
import type { HostContext } from './HostContext';

/**
 * Runs an operation with the login that is bound to the caller's window. Rejects with `UNTRUSTED_SENDER` or
 * `SESSION_STALE` before it starts, and drops its result when the document or the login changed meanwhile.
 */
export async function withTrustedAccount<Result>(
  host: HostContext,
  sender: CallSender,
  operation: (account: TrustedSession & AccountSnapshot) => Promise<Result>,
): Promise<Result> {
  const assertTrusted = () => {
    if (!host.isTrusted(sender)) throw new Error('UNTRUSTED_SENDER');
  };
  assertTrusted();
  const { platformAccounts } = host.cloud;
  const snapshot = platformAccounts.snapshot(sender.page);
  if (!snapshot) throw new Error('SESSION_STALE');
  return platformAccounts
    .withSession(sender.page, snapshot, (session) => operation({ ...session, ...snapshot }))
    .finally(assertTrusted);
}
