import { useEffect } from 'react';
import { isUnfinished, isUnsettled } from '../../tasks/records/GenerationTask';
import { loadGenerationTasks } from '../../tasks/records/generationTaskStore';
import { AGENT_JOURNALS, CANVAS_JOURNAL, DIGITAL_HUMAN_JOURNAL, openJournals } from './openJournals';
import type { SignedInService } from './SignedInService';

const JOURNALS = [
  'orvx.image.pending.v1:',
  'orvx.outfit.legacy.pending.v1:',
  'orvx.pose_generation.legacy.pending.v1:',
  CANVAS_JOURNAL,
  DIGITAL_HUMAN_JOURNAL,
  ...AGENT_JOURNALS,
  'pose:pending:',
  'pose:mannequin:',
];

/** Most sign-ins find nothing open, and needn't load the code that would follow it. */
const hasOpenRequests = (accountScope: string): boolean =>
  JOURNALS.some((prefix) => openJournals(prefix, accountScope).length > 0) ||
  loadGenerationTasks().some((task) => isUnfinished(task) || isUnsettled(task));

/** What was ordered before a restart is followed and saved, whichever page is open. */
export const useOpenRequests: SignedInService = ({ account, client, scope, root }) => {
  useEffect(() => {
    if (!hasOpenRequests(scope.accountScope)) return;
    let stop = () => {};
    let isSignedIn = true;
    void import('./followOpenRequests').then(({ followOpenRequests }) => {
      if (isSignedIn) stop = followOpenRequests(client, account.getState().session, root);
    });
    return () => {
      isSignedIn = false;
      stop();
    };
  }, [account, client, scope, root]);
};
