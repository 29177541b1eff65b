import { useEffect } from 'react';
import { ACCOUNT_QUOTA_CHANGED_EVENT } from '../../api/quotaChange';
import type { SignedInService } from './SignedInService';

/** Whatever spends points says so with this event. */
export const useQuotaEvents: SignedInService = ({ account }) => {
  useEffect(() => {
    const refresh = () => void account.refreshQuota();
    addEventListener(ACCOUNT_QUOTA_CHANGED_EVENT, refresh);
    return () => removeEventListener(ACCOUNT_QUOTA_CHANGED_EVENT, refresh);
  }, [account]);
};
