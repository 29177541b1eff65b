import { useState } from 'react';
import { localDateTimeText, parseServerTime } from '../../../contracts/values/stamps';
import { Button } from '../../ui/Button';
import { ConfirmDialog } from '../../ui/ConfirmDialog';
import { StatusChip } from '../../ui/StatusChip';
import styles from './AgentAccessPage.module.css';
import type { AgentAccessGrant } from './agentAccessClient';
import type { AccessState, AgentAccess } from './createAgentAccess';

function isPast(text: string): boolean {
  const time = parseServerTime(text);
  return time > 0 && time <= Date.now();
}

/** Why a grant no longer applies; empty while it does. */
function endedLabel({ status, expires_at }: AgentAccessGrant): string {
  if (status === 'revoked') return '已撤销';
  return status === 'expired' || isPast(expires_at) ? '已过期' : '';
}

const accessTimeText = (time: string) => (parseServerTime(time) ? localDateTimeText(time) : '—');

export function ConnectionList({ access, state }: { access: AgentAccess; state: AccessState }) {
  const featureName = (key: string) =>
    state.capabilities?.features.find((feature) => feature.key === key)?.name ?? key;
  const [asked, setAsked] = useState<AgentAccessGrant | null>(null);
  // A failed load leaves no capabilities either.
  const noneText = state.capabilities ? '还没有授权外部助手' : '未能读取已授权的连接';
  return (
    <section className={styles.connections} aria-label="已授权的连接">
      <h2>已授权的连接</h2>
      {state.grants.length === 0 && (
        <p className={styles.note}>{state.loading ? '正在读取连接…' : noneText}</p>
      )}
      {state.grants.map((grant) => {
        const ended = endedLabel(grant);
        return (
          <article key={grant.id}>
            <div className={styles.title}>
              <h3>{grant.name}</h3>
              <StatusChip label={ended || '使用中'} tone={ended ? 'neutral' : 'success'} />
              <Button
                look="quiet"
                size="small"
                danger
                disabled={state.busy !== '' || ended !== ''}
                onClick={() => setAsked(grant)}
              >
                {state.busy === grant.id ? '正在撤销…' : '撤销授权'}
              </Button>
            </div>
            <p>{grant.scopes?.map(featureName).join('、')}</p>
            <p className={styles.note}>
              已用 <b>{grant.spent_points}</b> · 处理中 <b>{grant.reserved_points}</b> · 剩余预算{' '}
              <b>{grant.remaining_points}</b> 点 <span>到期 {accessTimeText(grant.expires_at)}</span>
            </p>
          </article>
        );
      })}
      {asked && (
        <ConfirmDialog
          title="撤销这个连接的授权吗？"
          description={`使用“${asked.name}”的助手会立即断开，已经开始的任务仍会继续处理。撤销后不能恢复，只能重新创建连接。`}
          confirmLabel="确认撤销"
          danger
          onConfirm={() => {
            setAsked(null);
            void access.revokeConnection(asked.id);
          }}
          onCancel={() => setAsked(null)}
        />
      )}
    </section>
  );
}
