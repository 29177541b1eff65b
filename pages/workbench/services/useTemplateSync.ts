import { useEffect } from 'react';
import { syncTemplatesFromCloud } from '../../templates/store/syncTemplatesFromCloud';
import type { SignedInService } from './SignedInService';

/** Once for each sign-in. What fails is tried again at the next one. */
export const useTemplateSync: SignedInService = ({ client }) => {
  useEffect(() => {
    syncTemplatesFromCloud(client).catch(() => {});
  }, [client]);
};
