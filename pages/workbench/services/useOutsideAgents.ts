import { useEffect } from 'react';
import { getDeviceId } from '../../api/rememberedLogin';
import { retryWhile } from '../../base/retryWhile';
import type { SignedInService } from './SignedInService';

/** Starts the outside-agent runner once the host has accepted the login, however long the network is down. */
export const useOutsideAgents: SignedInService = ({ bound }) => {
  useEffect(() => {
    let isSignedIn = true;
    const start = async () => {
      if (!(await bound)) return;
      await retryWhile(
        () => isSignedIn,
        () => orvanta.externalAgent.start(getDeviceId()),
      );
    };
    void start();
    return () => {
      isSignedIn = false;
    };
  }, [bound]);
};
