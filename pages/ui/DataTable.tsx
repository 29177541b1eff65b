import { List, RefreshCw } from 'lucide-react';
import { Button } from './Button';
import styles from './DataTable.module.css';
import { Table, type TableColumn } from './Table';

interface DataTableProps<Row> {
  columns: readonly TableColumn<Row>[];
  rows: readonly Row[];
  /** Such as the time of the last successful load. */
  note?: string;
  refreshing?: boolean;
  onRefresh?: () => void;
}

/** A table with a refresh button. */
export function DataTable<Row>({ columns, rows, note, refreshing, onRefresh }: DataTableProps<Row>) {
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
        columns={columns}
        rows={rows}
        empty={refreshing ? '正在读取…' : '暂无数据'}
      />
    </div>
  );
}
