import { type ReactNode, use, useState } from 'react';
import { useSelector } from '../../base/useSelector';
import { useWhileShort } from '../../forms/price/useWhileShort';
import { Button } from '../../ui/Button';
import { Collapsible } from '../../ui/Collapsible';
import { ConfirmDialog } from '../../ui/ConfirmDialog';
import { LinkButton } from '../../ui/LinkButton';
import { MediaPlayer } from '../../ui/MediaPlayer';
import { PageHeader } from '../../ui/PageHeader';
import { WalletContext } from '../../ui/RechargeLink';
import { StatusLine } from '../../ui/StatusLine';
import page from '../DigitalHumanPage.module.css';
import { MediaActionButton } from '../media/MediaActionButton';
import styles from '../Results.module.css';
import { isMissed } from '../replacedFields';
import type { Studio } from '../Studio';
import type { DigitalHumanTask } from '../tasks/DigitalHumanTask';
import { VideoCard } from './VideoCard';

interface StepLayoutProps {
  studio: Studio;
  form: ReactNode;
  /** Prices and buttons; always in sight. */
  foot: ReactNode;
  title: string;
  count: string;
  action: ReactNode;
  /** The step's results. */
  children: ReactNode;
}

/** The form on the left; the step's results and the history on the right. */
export function StepLayout({ studio, form, foot, title, count, action, children }: StepLayoutProps) {
  const { message, busy, form: fields, step, replaced } = useSelector(studio);
  const said = useWhileShort(message, use(WalletContext));
  const { history: listed, video } = useSelector(studio.tracker);
  // The list is read now and then, while each video's own polling goes on.
  const history = listed?.map((task) => video.find(({ id }) => id && id === task.id) ?? task);
  return (
    <div className={page.panels}>
      <section className={page.side} aria-label="口播设置" data-area="form">
        <div className={page.form}>{form}</div>
        <div className={page.foot}>
          <StatusLine message={said} />
          {foot}
          {/* A script alone isn't shown in the other steps. */}
          {replaced && isMissed(fields, replaced) && (step === 'script' || replaced.before.photo) && (
            <StatusLine quiet message="原来的内容已保留" tone="neutral">
              <LinkButton onClick={studio.takeBack}>改回</LinkButton>
            </StatusLine>
          )}
        </div>
      </section>
      <div className={page.output} data-area="results">
        <PageHeader compact title={title} subtitle={count}>
          {action}
        </PageHeader>
        {children}
        <Collapsible section title="历史记录" summary={history && `${history.length} 条`}>
          <div className={page.row}>
            <small>查看、保存或再次使用已生成的内容</small>
            <Button size="small" disabled={busy !== null} onClick={studio.loadDigitalHumanHistory}>
              刷新历史
            </Button>
          </div>
          {!history?.length && <p className={styles.meta}>{history ? '暂无历史记录' : '未能读取历史记录'}</p>}
          <ul className={styles.cards}>
            {history?.map((task, index) => {
              const name = task.id || `record-${index + 1}`;
              return (
                <VideoCard
                  key={name}
                  task={task}
                  name={name}
                  title={`视频 ${index + 1}`}
                  foot={
                    <div className={styles.foot}>
                      <Button look="quiet" size="small" onClick={() => studio.copyRecordScript(task)}>
                        复制文案
                      </Button>
                      <Button look="quiet" size="small" onClick={() => studio.reuseHistoryRecord(task)}>
                        重新生成
                      </Button>
                      <HideButton studio={studio} task={task} />
                    </div>
                  }
                >
                  <MediaActionButton open label="播放视频" url={task.videoUrl} fileName={`${name}.mp4`} />
                  <MediaActionButton label="下载音频" url={task.audioUrl} fileName={`${name}.mp3`} />
                </VideoCard>
              );
            })}
          </ul>
        </Collapsible>
        {video.length === 0 && !history?.length && (
          <figure className={styles.sample}>
            <MediaPlayer
              kind="video"
              poster="./showcase/v6/oral.png"
              src="./showcase/v6/oral.mp4"
              label="数字人口播公开示例视频"
            />
            <figcaption>
              <b>视频参考 · 非处理成品</b>
              <p className={styles.meta}>公开示例素材</p>
            </figcaption>
          </figure>
        )}
      </div>
    </div>
  );
}

const HIDE_TEXTS = {
  tts: { label: '删除音频', question: '确定删除这条音频记录吗？', done: '音频记录已从本地删除。' },
  video: { label: '删除', question: '确定删除这条任务记录吗？', done: '任务记录已从本地删除。' },
};

export function HideButton({ studio, task }: { studio: Studio; task: DigitalHumanTask }) {
  const [asking, setAsking] = useState(false);
  const { label, question, done } = HIDE_TEXTS[task.kind];
  const hide = () => {
    studio.tracker.hide(task.id);
    studio.say({ text: done, tone: 'success' });
  };
  return (
    <>
      <Button
        look="quiet"
        size="small"
        danger
        disabled={!task.id && '这条任务记录缺少任务编号，无法删除。'}
        onClick={() => setAsking(true)}
      >
        {label}
      </Button>
      {asking && (
        <ConfirmDialog
          danger
          title={question}
          description="删除后，这台电脑上不再显示这条记录。"
          confirmLabel="确认删除"
          onConfirm={hide}
          onCancel={() => setAsking(false)}
        />
      )}
    </>
  );
}
