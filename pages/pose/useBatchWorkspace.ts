import { useEffect, useEffectEvent, useState } from 'react';
import { currentAccountScope } from '../base/accountScope';
import type { BatchWorkspaceOptions } from './BatchWorkspace';

/** Runs a workspace while the page is mounted, and a new one for another client, sign-in or business mode. */
export function useBatchWorkspace<Workspace extends { start(): unknown; stop(): void }>(
  Store: new (options: BatchWorkspaceOptions) => Workspace,
  { apiClient, session, businessMode }: BatchWorkspaceOptions,
) {
  const [running, setRunning] = useState<{ workspace: Workspace; key: string } | null>(null);
  const key = `${businessMode}:${currentAccountScope().generation}`;
  // A refreshed session of the same sign-in must not stop the batches that are being sent.
  const currentSession = useEffectEvent(() => session);
  useEffect(() => {
    const workspace = new Store({ apiClient, businessMode, session: currentSession() });
    void workspace.start();
    setRunning({ workspace, key });
    return () => workspace.stop();
  }, [Store, apiClient, businessMode, key]);
  return running;
}
