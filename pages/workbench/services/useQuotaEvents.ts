import { useEffect } from 'react';
import { ACCOUNT_QUOTA_CHANGED_EVENT } from '../../api/quotaChange';
import type { SignedInService } from './SignedInService';

/** Refreshes the balance whenever a call reports a charge. */
export const useQuotaEvents: SignedInService = ({ account }) => {
  useEffect(() => {
    const refresh = () => void account.refreshQuota();
    addEventListener(ACCOUNT_QUOTA_CHANGED_EVENT, refresh);
    return () => removeEventListener(ACCOUNT_QUOTA_CHANGED_EVENT, refresh);
  }, [account]);
};
