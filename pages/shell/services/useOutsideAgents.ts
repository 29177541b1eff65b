import { useEffect } from 'react';
import { getDeviceId } from '../../api/rememberedLogin';
import type { SignedInService } from './SignedInService';

/** Starts the outside-agent runner once the host has accepted the login. */
export const useOutsideAgents: SignedInService = ({ bound }) => {
  useEffect(() => {
    bound
      .then(async (ok) => {
        if (ok) await orvanta.externalAgent.start(getDeviceId());
      })
      .catch(() => {});
  }, [bound]);
};
