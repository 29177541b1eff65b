import { useCallback, useEffect, useState } from 'react';
import { shallow } from 'zustand/vanilla/shallow';
import type { BusinessMode } from '../../../contracts/values/businessMode';
import { nowText } from '../../../contracts/values/stamps';
import type { AccountSession } from '../../api/AccountSession';
import type { ApiClient } from '../../api/ApiClient';
import { useShown } from '../../base/shown';
import type { GenerationTask } from '../../tasks/records/GenerationTask';
import { loadGenerationTasks } from '../../tasks/records/generationTaskStore';
import { useTasks } from '../../tasks/records/useTasks';
import { DataTable } from '../../ui/DataTable';
import { Page } from '../../ui/Page';
import { PageHeader } from '../../ui/PageHeader';
import { StatusLine } from '../../ui/StatusLine';
import type { TableColumn } from '../../ui/Table';
import { balanceFacts, usedTodayFact } from '../balanceFacts';
import { FactGrid } from '../FactGrid';
import { localUsageRows, USAGE_ROW_LIMIT, usageRowsFromPayload } from './usageRows';

const COLUMNS: TableColumn[] = [
  { label: '时间', width: 180 },
  { label: '操作账号' },
  { label: '工作区' },
  { label: '输出数量', width: 90, align: 'end' },
  { label: '消耗点数', width: 150, align: 'end' },
  { label: '状态', width: 140, align: 'end' },
];

type History =
  | { step: 'unread' | 'failed' }
  /** `tasks` are the local records at the time of the load: once they change, they are newer than the reply. */
  | { step: 'loaded'; reply: unknown; time: string; tasks: readonly GenerationTask[] };

interface UsagePageProps {
  apiClient: ApiClient;
  session: AccountSession;
  businessMode: BusinessMode;
  onTaskSettled: () => void;
}

/** The balances and the consumption log: the service's, else this computer's. */
export function UsagePage({
  apiClient,
  session,
  businessMode,
  onTaskSettled: refreshBalances,
}: UsagePageProps) {
  const tasks = useTasks((all) => all);
  const [history, setHistory] = useState<History>({ step: 'unread' });
  const [loading, setLoading] = useState(false);

  const load = useCallback(async () => {
    setLoading(true);
    try {
      const reply = await apiClient.fetchAccountHistory(USAGE_ROW_LIMIT, 0);
      setHistory({ step: 'loaded', reply, time: nowText(), tasks: loadGenerationTasks() });
    } catch {
      setHistory({ step: 'failed' });
    }
    setLoading(false);
  }, [apiClient]);
  // Tasks that ended meanwhile replace the service's rows by the local ones, which go back two days.
  const shown = useShown();
  useEffect(() => {
    if (shown) void load();
  }, [load, shown]);

  const reply = history.step === 'loaded' && shallow(history.tasks, tasks) ? history.reply : null;
  const serviceRows = usageRowsFromPayload(reply, session.actor_user_name || '当前账号', businessMode);
  return (
    <Page>
      <PageHeader title="账号点数" />
      <FactGrid rows={[[...balanceFacts(session), { ...usedTodayFact(session), large: true }]]} />
      <PageHeader compact title="最近的消耗日志" subtitle="国内与跨境任务的点数明细，扣点以实际结算为准。" />
      {history.step === 'failed' && (
        <StatusLine tone="warning" message="消耗日志读取失败，以下是本机记录，请稍后刷新。" />
      )}
      <DataTable
        columns={COLUMNS}
        rows={serviceRows.length > 0 ? serviceRows : localUsageRows(tasks)}
        note={history.step === 'loaded' ? `已刷新：${history.time}` : ''}
        refreshing={loading}
        onRefresh={() => {
          refreshBalances();
          void load();
        }}
      />
    </Page>
  );
}
