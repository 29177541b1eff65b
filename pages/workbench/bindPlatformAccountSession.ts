import type { AccountSession } from '../api/AccountSession';
import { type AccountScope, isCurrentAccountScope } from '../base/accountScope';

/**
 * Binds the login to this window, so that the host can act for the account. Resolves to whether the host accepted it
 * and the login is still current. Failures aren't shown: the user can't fix them.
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
