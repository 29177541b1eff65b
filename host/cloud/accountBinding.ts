import type { RefusableResult } from '../../contracts/bridge/cloudChannels';
import type { CallSender } from '../../desktop/Desktop';
import type { HostContext } from '../bridge/HostContext';
import { PlatformAccountSessionError } from './platformAccountSession';

/** Binds the page's login to the window, until the page signs out or shows another document. */
export async function bindAccount(
  host: HostContext,
  sender: CallSender,
  accessToken: string,
): Promise<RefusableResult> {
  const { platformAccounts } = host.cloud;
  if (!host.isTrusted(sender)) return untrusted;
  try {
    await platformAccounts.bind(sender.page, accessToken);
    // The window may have navigated during the token check.
    if (host.isTrusted(sender)) return { ok: true };
    platformAccounts.clear(sender.page);
    return untrusted;
  } catch (error) {
    // Don't clear: any current binding belongs to a later sign-in.
    if (!host.isTrusted(sender)) return untrusted;
    const isOwn = error instanceof PlatformAccountSessionError;
    return { ok: false, code: isOwn ? error.code : 'ACCOUNT_ME_TRANSPORT_FAILED' };
  }
}

export function clearAccount(host: HostContext, sender: CallSender): RefusableResult {
  if (!host.isTrusted(sender)) return untrusted;
  host.cloud.platformAccounts.clear(sender.page);
  return { ok: true };
}

const untrusted: RefusableResult = { ok: false, code: 'UNTRUSTED_SENDER' };
