import { useEffect } from 'react';
import { getDeviceId } from '../../api/rememberedLogin';
import type { SignedInService } from './SignedInService';

/** Only a login that the host took may run requests of outside agents. */
export const useOutsideAgents: SignedInService = ({ bound }) => {
  useEffect(() => {
    bound
      .then(async (ok) => {
        if (ok) await orvanta.externalAgent.start(getDeviceId());
      })
      .catch(() => {});
  }, [bound]);
};
