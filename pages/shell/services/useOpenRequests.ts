import { useEffect } from 'react';
import { storageKeys } from '../../base/storageKeys';
import { surroundings } from '../../base/surroundings';
import type { SignedInService } from './SignedInService';

const JOURNALS = [
  'orvx.image.pending.v1:',
  'orvx.outfit.legacy.pending.v1:',
  'orvx.pose_generation.legacy.pending.v1:',
  'pose:pending:',
  'pose:mannequin:',
];

/** Most sign-ins find nothing open, and needn't load the code that would follow it. */
const hasJournal = (accountScope: string): boolean =>
  JOURNALS.flatMap(storageKeys).some(
    (key) => key.endsWith(accountScope) && surroundings.storage.getItem(key) !== '[]',
  );

/** Pictures ordered before a restart are followed and saved, whichever page is open. */
export const useOpenRequests: SignedInService = ({ client, scope, shell }) => {
  useEffect(() => {
    if (!hasJournal(scope.accountScope)) return;
    let stop = () => {};
    let isSignedIn = true;
    void import('./followOpenRequests').then(({ followOpenRequests }) => {
      if (isSignedIn) stop = followOpenRequests(client, shell);
    });
    return () => {
      isSignedIn = false;
      stop();
    };
  }, [client, scope, shell]);
};
