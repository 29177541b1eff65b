import { Check, CircleCheck, Copy, RefreshCw, X } from 'lucide-react';
import { useEffect, useMemo } from 'react';
import type { ApiClient } from '../../api/ApiClient';
import { useSelector } from '../../base/useSelector';
import { Button } from '../../ui/Button';
import { IconButton } from '../../ui/IconButton';
import { PageHeader } from '../../ui/PageHeader';
import { StatusLine } from '../../ui/StatusLine';
import styles from './AgentAccessPage.module.css';
import { agentAccessClient } from './agentAccessClient';
import { ConnectionForm } from './ConnectionForm';
import { ConnectionList } from './ConnectionList';
import { createAgentAccess } from './createAgentAccess';

export function AgentAccessPage({ apiClient, active }: { apiClient: ApiClient; active: boolean }) {
  const access = useMemo(() => createAgentAccess(agentAccessClient(apiClient)), [apiClient]);
  const state = useSelector(access);
  const { created } = state;
  useEffect(() => {
    if (!active) return;
    access.enter();
    return access.leave;
  }, [access, active]);

  return (
    <div className={styles.page}>
      <div className={styles.head}>
        <PageHeader
          title="外部 Agent"
          subtitle="连接你的助手，按功能区授权使用Orvanta。任务进度和结果可在任务记录中查看。"
        >
          <Button icon={RefreshCw} busy={state.loading} disabled={state.busy !== ''} onClick={access.refresh}>
            刷新
          </Button>
        </PageHeader>
        {state.error && <StatusLine message={state.error} tone="error" />}
        {created && (
          <section className={styles.created} aria-label="连接已创建">
            <CircleCheck size={18} aria-hidden />
            <div role="status">
              <h2>连接已创建</h2>
              <p>复制配置到支持 MCP 的助手中。凭据仅在这里显示一次，关闭后可撤销并重新创建。</p>
            </div>
            <span>{created.url}</span>
            <Button look="strong" icon={created.copied ? Check : Copy} onClick={access.copyConnectionConfig}>
              {created.copied ? '已复制' : '复制连接配置'}
            </Button>
            <IconButton icon={X} label="关闭连接配置" onClick={access.closeConfig} />
          </section>
        )}
      </div>
      <ConnectionForm access={access} state={state} />
      <ConnectionList access={access} state={state} />
    </div>
  );
}
