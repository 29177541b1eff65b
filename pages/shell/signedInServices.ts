import { useEffect } from 'react';
import type { AccountSession } from '../api/AccountSession';
import { ACCOUNT_QUOTA_CHANGED_EVENT } from '../api/quotaChange';
import { getDeviceId } from '../api/rememberedLogin';
import { useLegacyImageRecovery } from '../tasks/recovery/useLegacyImageRecovery';
import { fetchFeaturePictures } from './features/FeaturePicture';
import type { SignedIn } from './Shell';
import { fetchScreens } from './screens';

/**
 * A hook that runs from sign-in to sign-out, whatever page is shown. Each sign-in starts it anew; what it
 * starts, it ends in the effect's return.
 */
export type SignedInService = (login: SignedIn & { session: AccountSession }) => void;

/** Whatever spends points says so with this event. */
const useQuotaEvents: SignedInService = ({ account }) => {
  useEffect(() => {
    const refresh = () => void account.refreshQuota();
    addEventListener(ACCOUNT_QUOTA_CHANGED_EVENT, refresh);
    return () => removeEventListener(ACCOUNT_QUOTA_CHANGED_EVENT, refresh);
  }, [account]);
};

/** Only a login that the host took may run requests of outside agents. */
const useOutsideAgents: SignedInService = ({ bound }) => {
  useEffect(() => {
    bound
      .then(async (ok) => {
        if (ok) await orvanta.externalAgent.start(getDeviceId());
      })
      .catch(() => {});
  }, [bound]);
};

/** Once the first page stands, so that whatever is opened next is there at once. */
const useFetchingAhead: SignedInService = () => {
  useEffect(() => {
    const fetch = () => {
      fetchFeaturePictures();
      fetchScreens().catch(() => {});
    };
    // A busy computer, which needs it most, may never be idle.
    const waiting = requestIdleCallback(fetch, { timeout: 2000 });
    return () => cancelIdleCallback(waiting);
  }, []);
};

export const signedInServices: Readonly<Record<string, SignedInService>> = {
  useQuotaEvents,
  useOutsideAgents,
  useFetchingAhead,
  useImageRecovery: ({ client, session }) => useLegacyImageRecovery(client, session),
};
