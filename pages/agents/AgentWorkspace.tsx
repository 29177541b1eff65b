import { useEffect, useState } from 'react';
import type { BusinessMode } from '../../contracts/values/businessMode';
import type { AccountSession } from '../api/AccountSession';
import type { ApiClient } from '../api/ApiClient';
import { useHandler } from '../ui/useHandler';
import type { AgentPreviewAdapter } from './local-mode/agentChat';
import { LocalConversations } from './local-mode/LocalConversations';
import { AgentRuntime } from './runtime/AgentRuntime';
import { AgentWorkspaceView } from './workspace/AgentWorkspaceView';

interface AgentWorkspaceProps {
  apiClient: ApiClient;
  session?: AccountSession;
  businessMode?: BusinessMode;
  active?: boolean;
  /** Selects the local-conversation mode. Keep its identity: another adapter starts the workspace afresh. */
  preview?: AgentPreviewAdapter;
}

export function AgentWorkspace(props: AgentWorkspaceProps) {
  const { apiClient, session, businessMode = 'domestic', active = true, preview } = props;
  const [state, setState] = useState<AgentRuntime | LocalConversations | null>(null);
  // The session record changes with every balance, which must not restart the streams.
  const open = useHandler((api: ApiClient, adapter?: AgentPreviewAdapter) => {
    if (adapter) return new LocalConversations({ api, session, businessMode, preview: adapter });
    return session ? new AgentRuntime(api, session, businessMode) : null;
  });
  useEffect(() => {
    const opened = open(apiClient, preview);
    opened?.start();
    setState(opened);
    return () => opened?.close();
  }, [open, apiClient, preview]);
  useEffect(() => state?.setShown(active), [state, active]);

  if (!session && !preview) return <p>请先登录，再开启 Agent 创作。</p>;
  return state && <AgentWorkspaceView state={state} session={session} isPreview={preview !== undefined} />;
}
