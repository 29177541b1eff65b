import { useEffect } from 'react';
import type { AccountSession } from '../../api/AccountSession';
import type { ApiClient } from '../../api/ApiClient';
import { expireTasksOfOtherAccounts } from '../records/generationTaskStore';
import { LegacyImageRecovery } from './LegacyImageRecovery';

/** Runs from sign-in to sign-out, whatever page is shown. */
export function useLegacyImageRecovery(apiClient: ApiClient, session: AccountSession): void {
  const { access_token, actor_user_id } = session;
  useEffect(() => {
    if (!access_token) return;
    expireTasksOfOtherAccounts();
    const recovery = new LegacyImageRecovery(apiClient, { access_token, actor_user_id });
    recovery.start();
    return () => recovery.stop();
  }, [apiClient, access_token, actor_user_id]);
}
