/*
 * Shows the account's balances and its latest consumption, and chooses between two sources for the
 * log. `load` fetches the service's history and runs when the page is shown, on a refresh, and in
 * step with the task that ended last. The raw reply is kept and turned into rows on each render,
 * because those rows also draw on the local tasks. When it yields no rows, the table shows the
 * local records instead.
 */
import { useCallback, useRef, useState } from 'react';
import type { BusinessMode } from '../../../contracts/values/businessMode';
import { nowText } from '../../../contracts/values/stamps';
import type { AccountSession } from '../../api/AccountSession';
import type { ApiClient } from '../../api/ApiClient';
import { useLoadWhenShown } from '../../base/useLoadWhenShown';
import { isUnfinished, withoutSummaries } from '../../tasks/records/GenerationTask';
import { useTasks } from '../../tasks/records/useTasks';
import { DataTable } from '../../ui/DataTable';
import { Page } from '../../ui/Page';
import { PageHeader } from '../../ui/PageHeader';
import { StatusLine } from '../../ui/StatusLine';
import type { TableColumn } from '../../ui/Table';
import { balanceFacts, usedTodayFact } from '../balanceFacts';
import { FactGrid } from '../FactGrid';
import { localUsageRows, USAGE_ROW_LIMIT, type UsageRow, usageRowsFromPayload } from './usageRows';

const COLUMNS: TableColumn<UsageRow>[] = [
  { label: '时间', width: 180, cell: ({ time }) => time },
  { label: '操作账号', cell: ({ operator }) => operator },
  { label: '工作区', cell: ({ kind }) => kind },
  { label: '输出数量', width: 90, align: 'end', cell: ({ outputCount }) => outputCount },
  { label: '消耗点数', width: 150, align: 'end', cell: ({ points }) => points },
  { label: '状态', width: 140, align: 'end', cell: ({ status }) => status },
];

interface History {
  /** The latest one that arrived. */
  reply: unknown;
  /**
   * When `reply` arrived, or '' before the first success, in which case the table gets no note.
   */
  time: string;
  /**
   * Concerns the last load only; `reply` and `time` may still hold an earlier success.
   */
  failed: boolean;
}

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
  // The tasks serve three ends: the picture counts of the service's rows, the local rows, and the
  // signal to load again.
  const tasks = useTasks(withoutSummaries);
  const [history, setHistory] = useState<History>({ reply: null, time: '', failed: false });
  const [loading, setLoading] = useState(false);

  // Numbers the loads. A ref, since counting must neither render the page nor give `load` a new
  // identity.
  const loads = useRef(0);
  const load = useCallback(async () => {
    // If load 2 starts while load 1 is under way, only 2 may write. A late reply to 1 is dropped
    // and leaves `loading` on until 2 is done.
    const turn = ++loads.current;
    setLoading(true);
    // Both outcomes are turned into a value, so a failed request doesn't reject, and the `void
    // load()` of the refresh needs no catch.
    const loaded = await apiClient.fetchAccountHistory(USAGE_ROW_LIMIT, 0).then(
      (reply) => ({ reply, time: nowText(), failed: false }),
      () => ({ failed: true }),
    );
    // An older reply may lack what has ended since.
    if (turn === loads.current) {
      // A failure brings only `failed: true`, so the merge keeps the last reply and its time. A
      // success overwrites all three and clears the failure.
      setHistory((before) => ({ ...before, ...loaded }));
      setLoading(false);
    }
    // Tells the hook whether this request succeeded, even if a newer one has taken its place.
    return !loaded.failed;
  }, [apiClient]);
  // The tasks come last changed first, so this is the one that ended last.
  useLoadWhenShown(load, tasks.find((task) => !isUnfinished(task))?.id);

  const operator = session.actor_user_name || '当前账号';
  const serviceRows = usageRowsFromPayload(history.reply, operator, businessMode, tasks);
  // Also false after a successful but empty reply, so local records can appear without any
  // warning.
  const hasServiceRows = serviceRows.length > 0;
  return (
    <Page>
      <PageHeader title="账号点数" />
      <FactGrid rows={[[...balanceFacts(session), { ...usedTodayFact(session), large: true }]]} />
      <PageHeader compact title="最近的消耗日志" subtitle="国内与跨境任务的点数明细，扣点以实际结算为准。" />
      {history.failed && (
        <StatusLine
          tone="warning"
          message={`消耗日志读取失败，以下是${hasServiceRows ? '上次读取的' : '本机'}记录，请稍后刷新。`}
        />
      )}
      <DataTable
        columns={COLUMNS}
        rows={hasServiceRows ? serviceRows : localUsageRows(tasks)}
        note={history.time && `已刷新：${history.time}`}
        refreshing={loading}
        onRefresh={() => {
          // Consumption changes the balances too, so both are fetched. Neither waits for the
          // other.
          refreshBalances();
          void load();
        }}
      />
    </Page>
  );
}
