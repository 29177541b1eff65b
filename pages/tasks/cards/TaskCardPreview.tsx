import { Button } from '../../ui/Button';
import { ImagePreviewDialog } from '../../ui/ImagePreviewDialog';
import { StatusLine } from '../../ui/StatusLine';
import type { CardView } from './cardView';
import styles from './TaskCardPreview.module.css';
import { TaskFacts } from './TaskFacts';
import type { TaskCardControls } from './useTaskCard';

interface TaskCardPreviewProps {
  view: CardView;
  card: TaskCardControls;
  images: readonly string[];
  index: number;
  /** With all that is known about the task beside the picture. */
  isTold: boolean;
}

/** A task's pictures, as large as the window allows. */
export function TaskCardPreview({ view, card, images, index, isTold }: TaskCardPreviewProps) {
  const { note } = card;
  const close = () => card.setPreviewed(null);
  const { title, step, message } = view;
  const isUnsaved = step === 'unsaved';
  const facts: CardView['facts'] = isUnsaved
    ? [['生成状态', '成功'], ['本地保存', '失败'], ...view.facts.filter(([label]) => label !== '状态')]
    : view.facts;
  const save = view.actions.find(({ kind }) => kind === 'save');
  const told = isTold && (
    <div className={styles.about}>
      <h3>{isUnsaved ? '图片已生成，保存未完成' : '结果信息'}</h3>
      {message && step !== 'done' && <StatusLine message={message} tone={view.tone} />}
      <TaskFacts facts={[['模型', view.model || '—'], ...facts]} onOpenFolder={card.openFolder} />
      {isUnsaved && <p>重试只保存已有结果，不重新生成。</p>}
      {note !== message && <StatusLine message={note} />}
      <div className={styles.actions}>
        {save && (
          <Button
            wide
            look={isUnsaved ? 'strong' : 'plain'}
            busy={card.isSaving}
            busyText="保存中…"
            onClick={card.save}
          >
            {save.label}
          </Button>
        )}
        <Button wide onClick={close}>
          返回任务
        </Button>
      </div>
    </div>
  );
  return (
    <ImagePreviewDialog
      label="生成结果预览"
      closeLabel="关闭生成结果预览"
      title={title}
      images={images}
      index={index}
      onIndexChange={card.setPreviewed}
      onClose={close}
      aside={told}
    />
  );
}
