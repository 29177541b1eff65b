import { useEffect, useState } from 'react';
import type { AccountSession } from '../api/AccountSession';
import type { ApiClient } from '../api/ApiClient';
import { useHandler } from '../ui/useHandler';
import { AgentRuntime } from './runtime/AgentRuntime';
import { AgentWorkspaceView } from './workspace/AgentWorkspaceView';

interface AgentWorkspaceProps {
  apiClient: ApiClient;
  session?: AccountSession;
  active?: boolean;
}

export function AgentWorkspace({ apiClient, session, active = true }: AgentWorkspaceProps) {
  const [state, setState] = useState<AgentRuntime | null>(null);
  // The session record changes with every balance, which must not restart the streams.
  const open = useHandler((api: ApiClient) => (session ? new AgentRuntime(api, session) : null));
  useEffect(() => {
    const opened = open(apiClient);
    opened?.start();
    setState(opened);
    return () => opened?.close();
  }, [open, apiClient]);
  useEffect(() => state?.setShown(active), [state, active]);

  if (!session) return <p>请先登录，再开启 Agent 创作。</p>;
  return state && <AgentWorkspaceView state={state} isPreview={false} />;
}
