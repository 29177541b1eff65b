import { RefreshCw } from 'lucide-react';
import { memo } from 'react';
import { surroundings } from '../../../base/surroundings';
import { TASK_STORE_CHANGE_EVENT } from '../../../tasks/records/generationTaskStore';
import { Button } from '../../../ui/Button';
import { ProgressBar } from '../../../ui/ProgressBar';
import { RechargeLink } from '../../../ui/RechargeLink';
import { SectionHeader } from '../../../ui/SectionHeader';
import { StatusChip } from '../../../ui/StatusChip';
import { Table, type TableColumn } from '../../../ui/Table';
import type { BatchRow } from '../batchRows';
import type { BatchLine } from '../planBatchLines';
import styles from './BatchTaskTable.module.css';
import { FileThumbnail } from './FileThumbnail';

interface BatchTaskTableProps {
  rows: readonly BatchRow[];
  /** What the lines are made of. */
  materialLabel: string;
  taskLabel: string;
  outputCount: string;
}

/** Progress is announced with a delay; this shows it at once. */
const rereadTasks = () => surroundings.events.dispatchEvent(new Event(TASK_STORE_CHANGE_EVENT));

export function BatchTaskTable({ rows, materialLabel, taskLabel, outputCount }: BatchTaskTableProps) {
  const columns: TableColumn<BatchRow>[] = [
    { label: '线路名称', cell: ({ name }) => name },
    {
      label: '素材预览',
      width: 152,
      cell: ({ line }) => (line ? <BatchRowThumbnails line={line} label={materialLabel} /> : '暂无图片'),
    },
    { label: '任务类型', width: 88, cell: () => taskLabel },
    { label: '模板/规则', cell: ({ ruleText }) => ruleText || '—' },
    { label: '输出张数', width: 68, align: 'end', cell: () => outputCount },
    {
      label: '状态',
      width: 204,
      cell: ({ name, status, tone, progress, note, reason }) => (
        <RowStatus {...{ name, status, tone, progress, note, reason }} />
      ),
    },
  ];
  return (
    <section className={styles.list}>
      <SectionHeader
        title="任务列表"
        right={
          <Button size="small" icon={RefreshCw} onClick={rereadTasks}>
            刷新
          </Button>
        }
      />
      <Table
        label="任务列表"
        columns={columns}
        minWidth={760}
        pinned="last"
        pictures
        empty="暂无数据"
        // Without keys, the rows of a run take over the thumbnails of its preview.
        rows={rows}
      />
    </section>
  );
}

const BatchRowThumbnails = memo(function BatchRowThumbnails({
  line,
  label: mainLabel,
}: {
  line: BatchLine;
  label: string;
}) {
  const firstTwo = (files: readonly File[], role: string) =>
    files.slice(0, 2).map((file, index) => ({ file, label: `${role}${index + 1}` }));
  const thumbnails = [
    { file: line.file, label: mainLabel },
    ...firstTwo(line.sceneFiles, '场景'),
    ...firstTwo(line.modelFiles, '模特'),
  ];
  return (
    <div className={styles.thumbnails}>
      {thumbnails.map(({ file, label }) => (
        <FileThumbnail key={label} file={file} label={label} />
      ))}
    </div>
  );
});

type RowStatusProps = Pick<BatchRow, 'name' | 'status' | 'tone' | 'progress' | 'note' | 'reason'>;

const RowStatus = memo(function RowStatus(props: RowStatusProps) {
  const { name, status, tone, progress, note, reason } = props;
  return (
    <div className={styles.status}>
      <div className={styles.words}>
        <StatusChip label={status} tone={tone} bare />
        {tone !== 'error' && `${progress}%`}
      </div>
      {tone !== 'error' && (
        <ProgressBar label={name} value={progress} tone={tone === 'success' ? tone : 'working'} />
      )}
      {note && (
        <small>
          {note} <RechargeLink reason={reason} />
        </small>
      )}
    </div>
  );
});
