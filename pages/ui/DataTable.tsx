import { List, RefreshCw } from 'lucide-react';
import { Button } from './Button';
import styles from './DataTable.module.css';
import { Table, type TableColumn } from './Table';

interface DataTableProps {
  columns: readonly (string | TableColumn)[];
  rows: readonly (readonly string[])[];
  /** Such as the time of the last successful load. */
  note?: string;
  refreshing?: boolean;
  onRefresh?: () => void;
}

/** A table of plain texts with a refresh button. */
export function DataTable({ columns, rows, note, refreshing, onRefresh }: DataTableProps) {
  return (
    <div className={styles.block}>
      <div className={styles.head}>
        <List aria-hidden />
        <b>数据列表</b>
        <span role="status">{note}</span>
        <Button size="small" icon={RefreshCw} busy={refreshing} onClick={onRefresh}>
          刷新
        </Button>
      </div>
      <Table
        label="数据列表"
        minWidth={800}
        columns={columns.map((column) => (typeof column === 'string' ? { label: column } : column))}
        rows={rows.map((cells, index) => ({ key: String(index), cells }))}
        empty="暂无数据"
      />
    </div>
  );
}
