import { X } from 'lucide-react';
import { memo } from 'react';
import { isTaskDone, isTaskFailed } from '../../../contracts/errors/taskStatusWords';
import { recordText } from '../../../contracts/values/fieldText';
import { taskStatusFromRecord } from '../../api/taskReply';
import { cardState } from '../../tasks/cards/cardState';
import { recordMessage } from '../../tasks/records/recordMessage';
import { type RequestStage, stageOf } from '../../tasks/records/requestStage';
import { Button } from '../../ui/Button';
import { Collapsible } from '../../ui/Collapsible';
import { MediaPlayer } from '../../ui/MediaPlayer';
import { Picture } from '../../ui/Picture';
import { RechargeLink } from '../../ui/RechargeLink';
import { StatusChip } from '../../ui/StatusChip';
import type { Tone } from '../../ui/Tone';
import { isAudioFile, isVideoFile } from '../mediaAddress';
import { workspacePageKind } from '../resave/historyRecord';
import { type HistoryEntry, noRedoReason } from './HistoryEntry';
import styles from './HistoryPage.module.css';

const DETAILS = [
  ['工作区', 'workspace'],
  ['输出张数', 'outputCount'],
  ['操作人', 'operator'],
  ['消耗点数', 'points'],
  ['状态', 'status'],
  ['输出目录', 'outputDir'],
  ['任务日志', 'log'],
] as const;

interface HistoryCardProps {
  entry: HistoryEntry;
  /** "y" or "n" for each image, empty without redo. A text, so that an unchanged card is not rendered again. */
  redoable: string;
  isSaving: boolean;
  isRedoing: boolean;
  isRedoBlocked: boolean;
  onPreview: (entry: HistoryEntry, index: number) => void;
  onRedo: (entry: HistoryEntry, image: string) => void;
  onSave: (entry: HistoryEntry) => void;
  onDismiss: (entry: HistoryEntry) => void;
}

const MADE: readonly RequestStage[] = ['saving', 'unsaved', 'saved'];

/** A finished request can lack its pictures here and have them at the service. Texts, and analyses of sets, have none. */
function hasResults({ task, record, images }: HistoryEntry): boolean {
  if (images.length > 0) return true;
  if (task) return MADE.includes(stageOf(task));
  return (
    isTaskDone(taskStatusFromRecord(record)) &&
    recordText(record, ['output_count', 'outputCount', 'count']) !== '0'
  );
}

function toneOf({ task }: HistoryEntry, status: string): Tone {
  if (task) return cardState(task).tone;
  if (isTaskFailed(status)) return 'error';
  return isTaskDone(status) ? 'success' : 'neutral';
}

export const HistoryCard = memo(function HistoryCard(props: HistoryCardProps) {
  const { entry, redoable, isSaving, isRedoing, isRedoBlocked } = props;
  const { title, cells, images } = entry;
  const redoText = isRedoing ? '重做中' : '单张重做';
  const status = cells.status || '等待结果';
  const told = entry.task && recordMessage(entry.task);
  const reason = redoable.includes('n') ? noRedoReason(entry) : '';
  const isOnWhite = workspacePageKind(cells.workspace) === 'white';
  const facts = entry.task ? [cells.workspace, status] : [status, cells.name];

  const tile = (image: string, index: number) => {
    const name = `${title} 第 ${index + 1} 张`;
    if (isAudioFile(image)) {
      return <MediaPlayer key={index} kind="audio" src={image} label={title} className={styles.audio} />;
    }
    if (isVideoFile(image) || entry.record?.media_type === 'video' || entry.task?.page === 'video') {
      return <MediaPlayer key={index} kind="video" src={image} label={title} />;
    }
    return (
      <div key={index} className={styles.tile}>
        <button
          type="button"
          className={styles.open}
          aria-label={`查看 ${name}`}
          onClick={() => props.onPreview(entry, index)}
        >
          <Picture
            src={image}
            alt={name}
            whole={images.length === 1}
            lazy
            className={isOnWhite ? undefined : styles.onMat}
          />
        </button>
        {redoable && (
          <Button
            size="small"
            className={styles.redo}
            data-running={isRedoing || undefined}
            aria-label={`${redoText}：重新生成第 ${index + 1} 张图片`}
            tooltip="按这张图的原请求参数重新生成 1 张，原图保留"
            disabled={redoable[index] === 'n' ? reason : isRedoBlocked}
            onClick={() => props.onRedo(entry, image)}
          >
            {redoText}
          </Button>
        )}
      </div>
    );
  };

  return (
    <article className={styles.card} aria-label={title}>
      {images.length > 0 ? (
        <div
          className={styles.images}
          style={{
            gridTemplateColumns: `repeat(${Math.min(3, Math.ceil(Math.sqrt(images.length)))}, minmax(0, 1fr))`,
          }}
        >
          {images.map(tile)}
        </div>
      ) : (
        <div className={styles.blank}>
          <StatusChip bare label={status} tone={toneOf(entry, status)} />
          {told && told.text !== status && (
            <p className={styles.note}>
              {told.text} <RechargeLink reason={told.reason} />
            </p>
          )}
        </div>
      )}
      <div className={styles.title}>
        <h3 title={title}>{title}</h3>
        <Button
          look="quiet"
          size="small"
          icon={X}
          aria-label={`关闭 ${title}`}
          tooltip="从当前页面收起，不删除任务或文件"
          onClick={() => props.onDismiss(entry)}
        />
      </div>
      <p className={styles.facts} title={entry.task ? undefined : cells.name}>
        {facts.filter((fact) => fact !== title).join(' · ')}
      </p>
      <div className={styles.foot}>
        <Collapsible title="详情">
          <dl>
            {DETAILS.map(([label, cell]) => (
              <div key={cell}>
                <dt>{label}</dt>
                <dd>{cells[cell]}</dd>
              </div>
            ))}
            {reason && (
              <div>
                <dt>单张重做</dt>
                <dd>{reason}</dd>
              </div>
            )}
          </dl>
        </Collapsible>
        {hasResults(entry) && (
          <Button size="small" busy={isSaving} busyText="保存中" onClick={() => props.onSave(entry)}>
            重新保存
          </Button>
        )}
      </div>
    </article>
  );
});
