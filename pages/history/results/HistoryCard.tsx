import { X } from 'lucide-react';
import { memo, useRef } from 'react';
import { isTaskDone, isTaskFailed } from '../../../contracts/errors/taskStatusWords';
import { recordText } from '../../../contracts/values/fieldText';
import { taskStatusFromRecord } from '../../api/taskReply';
import { notePress } from '../../base/pressSeries';
import { cardState, MADE_AGAIN } from '../../tasks/cards/cardState';
import { type RequestStage, stageOf } from '../../tasks/records/requestStage';
import { Button } from '../../ui/Button';
import { classNames } from '../../ui/classNames';
import { MediaPlayer } from '../../ui/MediaPlayer';
import { onFirstClick } from '../../ui/onFirstClick';
import { Picture } from '../../ui/Picture';
import { Popover } from '../../ui/Popover';
import { RechargeLink } from '../../ui/RechargeLink';
import { StatusChip } from '../../ui/StatusChip';
import type { Message, Tone } from '../../ui/Tone';
import styles from './HistoryCard.module.css';
import { type HistoryEntry, noRedoReason } from './HistoryEntry';
import { gridOf, mediaKind } from './historyFrame';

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
  /** Width to height of the frame. */
  ratio: number;
  /** Undefined where nothing can be made anew, such as a video. */
  canRedo?: boolean;
  isSaving: boolean;
  isRedoing: boolean;
  isRedoBlocked: boolean;
  onPreview: (entry: HistoryEntry, index: number) => void;
  onRedo: (entry: HistoryEntry) => void;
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

function toneOf(entry: HistoryEntry, status: string): Tone {
  if (entry.task) return (entry.isMadeAgain ? MADE_AGAIN : cardState(entry.task)).tone;
  if (isTaskFailed(status)) return 'error';
  return isTaskDone(status) ? 'success' : 'neutral';
}

/** Why there is no picture, or why its file is missing. */
function reasonOf(entry: HistoryEntry): Partial<Message> {
  const { task, record, cells } = entry;
  if (task) {
    const { message: text, reason } = entry.isMadeAgain ? MADE_AGAIN : cardState(task);
    return { text, reason };
  }
  return recordText(record, ['message', 'reason', 'log']) ? { text: cells.log } : {};
}

export const HistoryCard = memo(function HistoryCard(props: HistoryCardProps) {
  const { entry, ratio, canRedo, isSaving, isRedoing, isRedoBlocked } = props;
  const { title, cells, images } = entry;
  const card = useRef<HTMLElement>(null);
  const wish = entry.task?.page === 'pose_generation' ? '换一个姿势' : '按这张图的原请求参数';
  const redoText = isRedoing ? '重做中' : '单张重做';
  const status = cells.status || '等待结果';
  const tone = toneOf(entry, status);
  const isToldInFrame = images.length === 0 || tone === 'error';
  const told = reasonOf(entry);
  const noRedo = canRedo === false ? noRedoReason(entry) : '';
  const facts = [entry.task ? cells.workspace : cells.name, isToldInFrame ? '' : status];
  const [columns] = gridOf(images.length);

  const tile = (image: string, index: number) => {
    const name = `${title} 第 ${index + 1} 张`;
    const kind = mediaKind(entry, image);
    if (kind !== 'image') {
      return <MediaPlayer key={index} kind={kind} src={image} label={title} className={styles[kind]} />;
    }
    return (
      <div key={index} className={styles.tile}>
        <button
          type="button"
          className={styles.open}
          aria-label={`查看 ${name}`}
          onClick={() => props.onPreview(entry, index)}
        >
          <Picture src={image} alt={name} lazy />
        </button>
        {canRedo !== undefined && (
          <Button
            size="small"
            className={classNames(styles.onHover, styles.redo)}
            data-running={isRedoing || undefined}
            aria-label={`${redoText}：重新生成第 ${index + 1} 张图片`}
            tooltip={`${wish}重新生成 1 张，原图保留；按当前价格扣点`}
            disabled={noRedo || isRedoBlocked}
            onClickCapture={notePress}
            onClick={() => props.onRedo(entry)}
          >
            {redoText}
          </Button>
        )}
      </div>
    );
  };

  return (
    <article ref={card} className={styles.card} aria-label={title} data-one-stop>
      <div className={styles.frame} style={{ aspectRatio: ratio }}>
        {images.length > 0 && (
          <div
            className={styles.images}
            style={{ gridTemplateColumns: `repeat(${columns}, minmax(0, 1fr))` }}
          >
            {images.map(tile)}
          </div>
        )}
        {isToldInFrame && (
          <div className={styles.told}>
            <StatusChip bare label={status} tone={tone} />
            {told.text && told.text !== status && (
              <p>
                {told.text}{' '}
                <RechargeLink
                  reason={told.reason}
                  wallet={mediaKind(entry, '') === 'video' ? 'video' : 'image'}
                />
              </p>
            )}
          </div>
        )}
        <Popover
          label={`${title} 的详情`}
          anchor={card}
          align="center"
          className={styles.details}
          trigger={
            <Button size="small" className={classNames(styles.onHover, styles.more)}>
              详情
            </Button>
          }
        >
          <dl>
            {DETAILS.map(([label, cell]) => (
              <div key={cell}>
                <dt>{label}</dt>
                <dd>{cells[cell]}</dd>
              </div>
            ))}
            {noRedo && (
              <div>
                <dt>单张重做</dt>
                <dd>{noRedo}</dd>
              </div>
            )}
          </dl>
        </Popover>
      </div>
      <div className={styles.line}>
        <h3 title={title}>{title}</h3>
        <Button
          look="quiet"
          size="small"
          icon={X}
          aria-label={`关闭 ${title}`}
          tooltip="从当前页面收起，不删除任务或文件"
          onClick={onFirstClick(() => props.onDismiss(entry))}
        />
      </div>
      <div className={styles.line}>
        <p title={entry.task ? undefined : cells.name}>
          {facts.filter((fact) => fact && fact !== title).join(' · ')}
        </p>
        {hasResults(entry) && (
          <Button
            look="quiet"
            size="small"
            className={tone === 'error' ? styles.key : undefined}
            busy={isSaving}
            busyText="保存中"
            onClick={() => props.onSave(entry)}
          >
            重新保存
          </Button>
        )}
      </div>
    </article>
  );
});
