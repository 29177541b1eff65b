/*
 * Draws the ticket table and its refresh button from the `TicketCenter` state. The selector takes
 * the tickets and the two load flags, and the rows go through `COLUMNS`, which turns a
 * `TicketRecord` into cells. Nothing is loaded or kept here: a click on the button or on a row
 * goes straight to the center, and the new state comes back through the selector.
 */
import { RefreshCw } from 'lucide-react';
import { useSelector } from '../../base/useSelector';
import { Button } from '../../ui/Button';
import { SectionHeader } from '../../ui/SectionHeader';
import { Table, type TableColumn } from '../../ui/Table';
import type { TicketCenter } from './TicketCenter';
import styles from './TicketCenterPage.module.css';
import type { TicketRecord } from './ticketRecords';

// `--gap` is the space between two columns.
const COLUMNS: TableColumn<TicketRecord>[] = [
  {
    label: '工单号',
    width: 114,
    // Its click bubbles to the row.
    cell: ({ id }) => (
      <button type="button" className={styles.number}>
        {id}
      </button>
    ),
  },
  { label: '类型', width: 'calc(54px + var(--gap))', cell: ({ typeLabel }) => typeLabel },
  { label: '标题', cell: ({ title }) => <span className={styles.title}>{title}</span> },
  { label: '状态', width: 'calc(42px + var(--gap))', cell: ({ status }) => status },
  { label: '最新回复时间', width: 'calc(76px + var(--gap))', cell: ({ latestReplyAt }) => latestReplyAt },
  { label: '管理员回复摘要', cell: ({ summary }) => <small className={styles.summary}>{summary}</small> },
];

export function TicketList({ center }: { center: TicketCenter }) {
  const { tickets, loading, loadFailed } = useSelector(center, ({ tickets, loading, loadFailed }) => ({
    tickets,
    loading,
    loadFailed,
  }));
  // `center.refresh` and `center.openTicket` are handed over detached from `center`, so they must
  // work without a `this` from the call. In the text for an empty table a failure outranks
  // loading: with both flags set, the failure is shown.
  return (
    <div className={styles.block}>
      <SectionHeader
        title="工单列表"
        right={
          <Button size="small" icon={RefreshCw} busy={loading} busyText="处理中" onClick={center.refresh}>
            刷新
          </Button>
        }
      />
      <Table
        label="工单列表"
        minWidth={490}
        columns={COLUMNS}
        rows={tickets}
        keyOf={({ key }) => key}
        onRowClick={center.openTicket}
        empty={loadFailed ? '未能读取工单列表' : loading ? '正在读取…' : '暂无工单。'}
      />
    </div>
  );
}
