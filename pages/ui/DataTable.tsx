import { List, RefreshCw } from 'lucide-react';
import { useState } from 'react';
import { nowText } from '../../contracts/values/stamps';
import { Button } from './Button';
import styles from './DataTable.module.css';
import { Table } from './Table';

interface DataTableProps {
  columns: readonly string[];
  rows: readonly (readonly string[])[];
  onRefresh?: () => void;
}

/** Plain rows of text with a refresh button. */
export function DataTable({ columns, rows, onRefresh }: DataTableProps) {
  const [refreshed, setRefreshed] = useState('');
  const refresh = () => {
    onRefresh?.();
    setRefreshed(`已刷新：${nowText()}`);
  };
  return (
    <div className={styles.block}>
      <div className={styles.head}>
        <List aria-hidden />
        <b>数据列表</b>
        <span role="status">{refreshed}</span>
        <Button size="small" icon={RefreshCw} onClick={refresh}>
          刷新
        </Button>
      </div>
      <Table
        label="数据列表"
        minWidth={880}
        columns={columns.map((label) => ({ label }))}
        rows={rows.map((cells, index) => ({ key: String(index), cells }))}
        empty="暂无数据"
      />
    </div>
  );
}
