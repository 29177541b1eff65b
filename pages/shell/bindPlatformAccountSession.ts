import type { AccountSession } from '../api/AccountSession';
import { type AccountScope, isCurrentAccountScope } from '../base/accountScope';

/**
 * Ties the login to this window, so that the host can act for the account. Answers whether the host took it
 * and the login still stands; a refusal is nothing the user could mend.
 */
export async function bindPlatformAccountSession(
  session: AccountSession | null,
  scope: AccountScope,
): Promise<boolean> {
  try {
    if (!session) {
      await orvanta.platformAccountSession.clear();
      return false;
    }
    if (!isCurrentAccountScope(scope)) return false;
    const { ok } = await orvanta.platformAccountSession.bind(session.access_token);
    return ok && isCurrentAccountScope(scope);
  } catch {
    return false;
  }
}
