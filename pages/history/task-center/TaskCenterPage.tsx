import { AudioLines, Clapperboard, Download, FileText, Image, RefreshCw } from 'lucide-react';
import { useState } from 'react';
import type { BusinessMode } from '../../../contracts/values/businessMode';
import { localDateTimeText } from '../../../contracts/values/stamps';
import { videoModelLabelById } from '../../../contracts/video/videoFormOptions';
import type { AccountSession } from '../../api/AccountSession';
import { withMinimumDuration } from '../../base/withMinimumDuration';
import { Button } from '../../ui/Button';
import { classNames } from '../../ui/classNames';
import { LabeledSelectField } from '../../ui/LabeledSelectField';
import { Page } from '../../ui/Page';
import { PageHeader } from '../../ui/PageHeader';
import { Picture } from '../../ui/Picture';
import { StatusChip } from '../../ui/StatusChip';
import { Table, type TableColumn } from '../../ui/Table';
import { type Message, noMessage } from '../../ui/Tone';
import motion from '../../ui/turning.module.css';
import { isAudioFile } from '../mediaAddress';
import type { ResaveContext } from '../resave/ResaveContext';
import { AgentTaskResultDialog } from './AgentTaskResultDialog';
import { downloadTaskResult, isVideoTaskRow } from './downloadTaskResult';
import type { TaskCenterApi } from './fetchTaskCenterRecords';
import styles from './TaskCenterPage.module.css';
import type { TaskCenterRow } from './TaskCenterRow';
import {
  chargedPointsCell,
  estimatedPointsCell,
  isTextTaskType,
  TASK_STATUS_FILTERS,
  taskStatusTone,
} from './taskVocabulary';
import { useTaskCenter } from './useTaskCenter';

/** A column's width in the smallest window and in the default one; between them it grows with the window. */
const between = (smallest: number, usual: number): string =>
  `clamp(${smallest}px, ${smallest}px + (100vw - 1100px) * ${(usual - smallest) / 340}, ${usual}px)`;

interface TaskCenterPageProps {
  apiClient: TaskCenterApi & ResaveContext['api'];
  session: AccountSession;
  onNavigate: (page: string, businessMode?: BusinessMode) => void;
  active?: boolean;
}

function exportLog(rows: readonly TaskCenterRow[]): void {
  const log = JSON.stringify(
    rows.map(({ request: _, ...fields }) => fields),
    null,
    2,
  );
  const href = URL.createObjectURL(new Blob([log], { type: 'application/json;charset=utf-8' }));
  Object.assign(document.createElement('a'), {
    href,
    download: `orvanta-task-log-${Date.now()}.json`,
  }).click();
  // The download has taken its own reference by then.
  setTimeout(() => URL.revokeObjectURL(href), 60_000);
}

/** Local tasks, the service's history and the requests of outside agents in one table. It orders nothing. */
export function TaskCenterPage({ apiClient, session, onNavigate, active = true }: TaskCenterPageProps) {
  const center = useTaskCenter(apiClient, session, active);
  const [savingIds, setSavingIds] = useState<readonly string[]>([]);
  const [saveMessage, setSaveMessage] = useState(noMessage);
  const [requestId, setRequestId] = useState('');
  if (!active && requestId) setRequestId('');

  const download = async (row: TaskCenterRow) => {
    setSavingIds((ids) => [...ids, row.id]);
    setSaveMessage(noMessage);
    // Each press saves a copy, and a double click is one press.
    const message = await withMinimumDuration(downloadTaskResult(apiClient, session, row));
    // Several rows can be saved at once: a failure stays until the next press.
    setSaveMessage((shown) => (shown.tone === 'error' ? shown : message));
    setSavingIds((ids) => ids.filter((id) => id !== row.id));
  };
  const isSaving = ({ id }: TaskCenterRow) => savingIds.includes(id);
  const actions = (row: TaskCenterRow) => (
    <div className={styles.actions}>
      {row.agentRequestId && (
        <Button
          look="quiet"
          size="small"
          aria-label={`结果 ${row.name}`}
          onClick={() => setRequestId(row.agentRequestId ?? '')}
        >
          结果
        </Button>
      )}
      <Button
        look="quiet"
        size="small"
        aria-label={`${isSaving(row) ? '保存中' : '下载'} ${row.name}`}
        disabled={!row.resultUrl || isSaving(row)}
        onClick={() => download(row)}
      >
        {isSaving(row) ? '保存中' : '下载'}
      </Button>
      <Button
        look="quiet"
        size="small"
        aria-label={`${nextLabel(row)} ${row.name}`}
        disabled={!row.page}
        onClick={() => row.page && onNavigate(row.page, row.businessMode)}
      >
        {nextLabel(row)}
      </Button>
    </div>
  );
  const hasAgentRows = center.tasks.some(({ source }) => source === 'external_agent');
  const types = [...new Set([...center.types, center.type])].filter((type) => type !== 'all');

  return (
    <Page className={styles.page}>
      <PageHeader title="统一任务队列">
        <div className={styles.tools}>
          <LabeledSelectField
            label="状态"
            value={center.status}
            options={TASK_STATUS_FILTERS}
            onChange={center.setStatus}
          />
          <LabeledSelectField
            label="任务类型"
            value={center.type}
            options={[
              { value: 'all', label: '全部类型' },
              ...types.map((value) => ({ value, label: value })),
            ]}
            onChange={center.setType}
          />
          <Button icon={Download} onClick={() => exportLog(center.tasks)}>
            导出日志
          </Button>
          <Button
            icon={RefreshCw}
            className={classNames(center.loading && motion.turning)}
            onClick={center.refresh}
          >
            刷新
          </Button>
        </div>
      </PageHeader>
      <div className={styles.head}>
        <h2>任务记录</h2>
        <span role="status" className={center.message.tone === 'neutral' ? styles.note : styles.warning}>
          {center.message.text}
        </span>
        <span role="status" className={saveMessage.tone === 'error' ? styles.warning : styles.note}>
          {saveMessage.text}
        </span>
      </div>
      <Table
        label="任务记录"
        columns={[...FACTS, { label: '操作', width: hasAgentRows ? 172 : 88, align: 'end', cell: actions }]}
        minWidth={hasAgentRows ? 918 : 834}
        pinned="last"
        fills
        pictures
        empty={emptyText(center.message, session.access_token)}
        rows={center.tasks}
        keyOf={({ id }) => id}
      />
      <p className={styles.note}>“重试”前往原功能页，检查参数后再提交；结果地址缺失时下载不可用。</p>
      {requestId && (
        <AgentTaskResultDialog
          key={requestId}
          apiClient={apiClient}
          requestId={requestId}
          onClose={() => setRequestId('')}
        />
      )}
    </Page>
  );
}

function emptyText({ text, tone }: Message, token: string): string {
  if (!text) return '正在读取…';
  return tone === 'warning' && token ? '未能读取任务记录' : '暂无任务记录或尚未登录。';
}

const nextLabel = ({ source }: TaskCenterRow): string => (source === 'external_agent' ? '前往功能' : '重试');

function iconOf(row: TaskCenterRow) {
  if (isVideoTaskRow(row)) return Clapperboard;
  if (isAudioFile(row.resultUrl)) return AudioLines;
  return isTextTaskType(row.type) ? FileText : Image;
}

/** Ids of models without a name of their own mean nothing to users. */
function modelText(model: string): string {
  if (model.startsWith('video_')) return videoModelLabelById(model);
  return model.includes('_') ? '-' : model;
}

const FACTS: readonly TableColumn<TaskCenterRow>[] = [
  {
    label: '任务 ID',
    width: between(82, 104),
    // The end tells ids apart, and other pages name a task by it.
    cell: ({ taskId }) => (
      <div className={styles.id} title={taskId}>
        <bdi>{taskId || '-'}</bdi>
      </div>
    ),
  },
  { label: '类型 / 名称', cell: (row) => <NameCell row={row} /> },
  {
    label: '状态',
    width: between(100, 124),
    cell: ({ statusText, status }) => <StatusChip label={statusText} tone={taskStatusTone[status]} />,
  },
  {
    label: '创建时间',
    width: between(90, 164),
    cell: ({ createdAt }) => <span className={styles.time}>{localDateTimeText(createdAt) || '-'}</span>,
  },
  {
    label: '耗时',
    width: between(46, 62),
    cell: ({ duration, status }) =>
      Number.isNaN(Number(duration)) || status === 'running' ? '-' : `${Math.round(Number(duration))} 秒`,
  },
  {
    label: '预计 / 实扣',
    width: between(96, 100),
    align: 'end',
    cell: ({ type, status, estimatedPoints, chargedPoints }) => (
      <>
        <span className={styles.estimate}>{estimatedPointsCell(type, estimatedPoints)} / </span>
        {chargedPointsCell(status, chargedPoints)}
      </>
    ),
  },
  {
    label: '模型 / 能力',
    width: between(86, 100),
    cell: ({ model }) => (
      <div className={styles.model}>
        {/* A name breaks before its note in brackets. */}
        {modelText(model)
          .split(/(?=（)/)
          .map((part) => (
            <span key={part}>{part}</span>
          ))}
      </div>
    ),
  },
  {
    label: '失败原因',
    width: between(96, 148),
    cell: ({ failureReason }) => (
      <div className={styles.reason} title={failureReason}>
        {failureReason || '-'}
      </div>
    ),
  },
];

function NameCell({ row }: { row: TaskCenterRow }) {
  const Icon = iconOf(row);
  const kind = row.source === 'external_agent' ? `${row.type} · 外部助手` : row.type;
  return (
    <div className={styles.name}>
      <Picture src={Icon === Image ? row.resultUrl : undefined} alt="" icon={Icon} ratio="1" lazy />
      <div>
        {kind !== row.name && <small title={kind}>{kind}</small>}
        <div className={styles.line} title={row.name}>
          {row.name || '-'}
        </div>
      </div>
    </div>
  );
}
