import { VideoOff } from 'lucide-react';
import type { ReactNode } from 'react';
import { localDateTimeText } from '../../../contracts/values/stamps';
import { ProgressBar } from '../../ui/ProgressBar';
import { Ring } from '../../ui/Ring';
import { StatusChip } from '../../ui/StatusChip';
import { digitalHumanFailure, GENERIC_FAILURE } from '../digitalHumanErrors';
import { MediaActionButton } from '../media/MediaActionButton';
import { ResultPlayer } from '../media/ResultPlayer';
import styles from '../Results.module.css';
import { type DigitalHumanTask, taskOutcome, taskStatusChip } from '../tasks/DigitalHumanTask';

interface VideoCardProps {
  task: DigitalHumanTask;
  /** Of its saved files. */
  name: string;
  /** For a video without a script. */
  title: string;
  /** More buttons for its files. */
  children: ReactNode;
  /** The last line: what it cost, or what else can be done with it. */
  foot: ReactNode;
}

const TITLE_CHARACTERS = 14;

/** The first words of the script. */
const titleOf = ({ script, title }: DigitalHumanTask): string => {
  const [words = ''] = (script || title).trim().split(/[\n，。！？；,.!?;]/);
  return words.length > TITLE_CHARACTERS ? `${words.slice(0, TITLE_CHARACTERS)}…` : words;
};

export const TaskFailure = ({ task }: { task: DigitalHumanTask }) =>
  taskOutcome(task) === 'failed' && (
    <p className={styles.failure}>
      {task.failure ? digitalHumanFailure(task.failure).text : GENERIC_FAILURE}
    </p>
  );

export function VideoCard({ task, name, title, children, foot }: VideoCardProps) {
  const outcome = taskOutcome(task);
  return (
    <li className={styles.card} data-one-stop>
      {task.videoUrl ? (
        <ResultPlayer kind="video" url={task.videoUrl} />
      ) : (
        <div className={styles.video}>
          {outcome === 'unfinished' ? <Ring /> : <VideoOff aria-hidden />}
          {outcome === 'unfinished' && task.progress && (
            <ProgressBar label="视频生成进度" value={Number(task.progress) || 0} />
          )}
        </div>
      )}
      <div className={styles.facts}>
        <div className={styles.head}>
          {/* Support asks for the id. */}
          <b title={task.id}>{titleOf(task) || title}</b>
          <StatusChip {...taskStatusChip(task)} />
        </div>
        <p className={styles.meta}>
          {task.time
            ? localDateTimeText(task.time)
            : !task.id && (outcome === 'failed' ? '未受理' : '等待任务编号')}
        </p>
        {outcome === 'unfinished' && <p>{task.step || '视频正在生成，完成后会自动更新。'}</p>}
        {outcome === 'done' && !task.videoUrl && <p>视频已完成，正在等待服务端返回下载地址，请稍后刷新。</p>}
        {task.videoUrl && <p className={styles.meta}>不会自动保存，请下载到电脑。</p>}
        <TaskFailure task={task} />
        <div className={styles.actions}>
          <MediaActionButton label="下载合成视频" url={task.videoUrl} fileName={`${name}.mp4`} />
          <MediaActionButton label="下载字幕" url={task.subtitleUrl} fileName={`${name}.srt`} />
          {children}
        </div>
        {foot}
      </div>
    </li>
  );
}
