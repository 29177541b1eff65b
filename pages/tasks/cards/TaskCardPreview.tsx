/*
 * Shows a task's pictures in a dialog and, when `isTold`, builds the panel beside them from `view`
 * and `card`. A result that was made but not saved gets its own layout, which picks facts by label
 * and puts the failure first. Otherwise the panel lists the model and the facts as they come.
 * Saving, opening the folder and changing or closing the picture all go through `card`.
 */
import { useShown } from '../../base/shown';
import { Button } from '../../ui/Button';
import { Collapsible } from '../../ui/Collapsible';
import { ImagePreviewDialog } from '../../ui/ImagePreviewDialog';
import { StatusLine } from '../../ui/StatusLine';
import { noMessage } from '../../ui/Tone';
import type { CardView } from './cardView';
import styles from './TaskCardPreview.module.css';
import { TaskFacts } from './TaskFacts';
import type { TaskCardControls } from './useTaskCard';

interface TaskCardPreviewProps {
  view: CardView;
  card: TaskCardControls;
  images: readonly string[];
  index: number;
  /** Shows the task's details beside the picture. */
  isTold: boolean;
}

/** A task's pictures, as large as the window allows. */
export function TaskCardPreview({ view, card, images, index, isTold }: TaskCardPreviewProps) {
  const { note } = card;
  // A message can lead to the recharge page.
  const isShown = useShown();
  // A null index means that no picture is open; the dialog's `onIndexChange` uses the same setter.
  const close = () => card.setPreviewed(null);
  const { title, step, message } = view;
  const isUnsaved = step === 'unsaved';
  // `cardActions` leaves the save action out when the card has no pictures, and the button goes
  // with it.
  const canSave = view.actions.some(({ kind }) => kind === 'save');
  // The target is tested before the step, because a pose whose save is unconfirmed can be
  // 'unsaved' and still need another folder.
  const saveLabel = view.saveTarget === 'other folder' ? '另存为' : isUnsaved ? '重新保存' : '重新保存本任务';
  const model = ['模型', view.model || '—'] as const;
  // Rows come in the order of `view.facts`, not of the arguments, and a label that is absent gives
  // no row.
  const named = (...labels: string[]) => view.facts.filter(([label]) => labels.includes(label));
  const messageLine = message && (
    <StatusLine message={{ text: message, tone: view.tone, reason: view.reason }} />
  );
  // A note that repeats the state's message is replaced by `noMessage`, so the panel doesn't say
  // it twice.
  const noteLine = <StatusLine message={note.text === message ? noMessage : note} />;
  const told = isTold && (
    <div className={styles.about}>
      {isUnsaved ? (
        <>
          <h3>图片已生成，保存未完成</h3>
          {messageLine}
          <TaskFacts
            facts={[
              ...named('任务'),
              ['生成状态', '成功'],
              ['本地保存', '失败'],
              ...named('保存位置').map(([, folder]) => ['保存目录', folder] as const),
            ]}
          />
          <p>重试只保存已有结果，不重新生成。</p>
          {noteLine}
          <Collapsible title="更多任务信息">
            <TaskFacts facts={[model, ...named('费用', '画面描述')]} onOpenFolder={card.openFolder} />
          </Collapsible>
        </>
      ) : (
        <>
          <h3>结果信息</h3>
          <TaskFacts facts={[model, ...view.facts]} onOpenFolder={card.openFolder} />
          {messageLine}
          {noteLine}
        </>
      )}
      <div className={styles.actions}>
        {canSave && (
          <Button
            wide
            look={isUnsaved ? 'strong' : 'plain'}
            busy={card.isSaving}
            busyText="保存中…"
            onClick={card.save}
          >
            {saveLabel}
          </Button>
        )}
        <Button wide onClick={close}>
          返回任务
        </Button>
      </div>
    </div>
  );
  // While the page isn't shown the dialog gets null, but `setPreviewed` isn't called, so the same
  // picture can come back with the page.
  return (
    <ImagePreviewDialog
      label="生成结果预览"
      closeLabel="关闭生成结果预览"
      title={title}
      images={images}
      index={isShown ? index : null}
      onIndexChange={card.setPreviewed}
      onClose={close}
      aside={told}
    />
  );
}
