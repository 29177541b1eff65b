import { useEffect } from 'react';
import { getDeviceId } from '../../api/rememberedLogin';
import { pauseAfterFailures } from '../../base/createPollBackoff';
import { wait } from '../../base/wait';
import type { SignedInService } from './SignedInService';

/** Starts the outside-agent runner once the host has accepted the login, however long the network is away. */
export const useOutsideAgents: SignedInService = ({ bound }) => {
  useEffect(() => {
    let isSignedIn = true;
    const start = async () => {
      if (!(await bound)) return;
      for (let failures = 1; isSignedIn; failures++) {
        try {
          await orvanta.externalAgent.start(getDeviceId());
          return;
        } catch {
          await wait(pauseAfterFailures(failures));
        }
      }
    };
    void start();
    return () => {
      isSignedIn = false;
    };
  }, [bound]);
};
