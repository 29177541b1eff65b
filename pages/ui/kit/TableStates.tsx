import { useState } from 'react';
import { DataTable } from '../DataTable';
import { Pager } from '../Pager';
import { StatusChip } from '../StatusChip';
import { Table, type TableColumn } from '../Table';
import styles from './kit.module.css';

const done = <StatusChip bare tone="success" label="生成完成" />;
const working = <StatusChip bare tone="working" label="生成中" />;
const failed = <StatusChip bare tone="error" label="生成失败" />;

const rows = [
  { time: '12/26 14:32', kind: '图片生成', points: '8', status: done },
  { time: '12/26 14:19', kind: '视频生成', points: '24', status: working },
  { time: '12/26 13:58', kind: '商品套图', points: '未扣点', status: failed },
];

const columns: TableColumn<(typeof rows)[number]>[] = [
  { label: '时间', width: 160, cell: ({ time }) => time },
  { label: '工作区', cell: ({ kind }) => kind },
  { label: '消耗点数', width: 110, align: 'end', cell: ({ points }) => points },
  { label: '状态', width: 110, cell: ({ status }) => status },
];

export function TableStates() {
  const [page, setPage] = useState(1);
  return (
    <section className={styles.stack}>
      <h2>表格与分页</h2>
      <Table label="消耗日志" columns={columns} rows={rows} empty="" />
      <Pager page={page} pageCount={11} summary="共 128 条" onChange={setPage} />
      <Table label="空表" columns={columns} rows={[]} empty="暂无消耗记录" />
      <DataTable columns={columns} rows={rows} />
    </section>
  );
}
