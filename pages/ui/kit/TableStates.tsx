import { useState } from 'react';
import { DataTable } from '../DataTable';
import { Pager } from '../Pager';
import { StatusChip } from '../StatusChip';
import { Table } from '../Table';
import styles from './kit.module.css';

const columns = [
  { label: '时间', width: 160 },
  { label: '工作区' },
  { label: '消耗点数', width: 110, align: 'end' },
  { label: '状态', width: 110 },
] as const;

const done = <StatusChip bare tone="success" label="生成完成" />;
const working = <StatusChip bare tone="working" label="生成中" />;
const failed = <StatusChip bare tone="error" label="生成失败" />;

const rows = [
  { key: '1', cells: ['12/26 14:32', '图片生成', '8', done] },
  { key: '2', cells: ['12/26 14:19', '视频生成', '24', working] },
  { key: '3', cells: ['12/26 13:58', '商品套图', '未扣点', failed] },
];

export function TableStates() {
  const [page, setPage] = useState(1);
  return (
    <section className={styles.stack}>
      <h2>表格与分页</h2>
      <Table label="消耗日志" columns={columns} rows={rows} empty="" />
      <Pager page={page} pageCount={11} summary="共 128 条" onChange={setPage} />
      <Table label="空表" columns={columns} rows={[]} empty="暂无消耗记录" />
      <DataTable
        columns={['时间', '操作账号', '工作区']}
        rows={[['2026/12/26 14:32:08', '青禾旗舰店', '图片生成']]}
      />
    </section>
  );
}
