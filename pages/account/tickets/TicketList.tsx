import { RefreshCw } from 'lucide-react';
import { useSelector } from '../../base/useSelector';
import { Button } from '../../ui/Button';
import { SectionHeader } from '../../ui/SectionHeader';
import { Table, type TableColumn } from '../../ui/Table';
import type { TicketCenter } from './TicketCenter';
import styles from './TicketCenterPage.module.css';

const COLUMNS: TableColumn[] = [
  { label: '工单号', width: 120 },
  { label: '类型', width: 100 },
  { label: '标题' },
  { label: '状态', width: 72 },
  { label: '最新回复时间', width: 172 },
  { label: '管理员回复摘要' },
];

export function TicketList({ center }: { center: TicketCenter }) {
  const { tickets, loading, loadFailed } = useSelector(center, ({ tickets, loading, loadFailed }) => ({
    tickets,
    loading,
    loadFailed,
  }));
  const rows = tickets.map((ticket) => ({
    key: ticket.key,
    onClick: () => center.openTicket(ticket),
    cells: [
      // Its click bubbles to the row.
      <button key="id" type="button" className={styles.number}>
        {ticket.id}
      </button>,
      ticket.typeLabel,
      <span key="title" className={styles.title}>
        {ticket.title}
      </span>,
      ticket.status,
      ticket.latestReplyAt,
      <small key="summary" className={styles.summary}>
        {ticket.summary}
      </small>,
    ],
  }));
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
        minWidth={800}
        columns={COLUMNS}
        rows={rows}
        empty={loadFailed ? '未能读取工单列表' : loading ? '正在读取…' : '暂无工单。'}
      />
    </div>
  );
}
