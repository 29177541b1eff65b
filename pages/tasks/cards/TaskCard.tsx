import { memo, type RefObject } from 'react';
import { classNames } from '../../ui/classNames';
import { SizedImage } from '../../ui/SizedImage';
import { scaledPreviews } from '../../ui/scaledPreviews';
import type { GenerationTask } from '../records/GenerationTask';
import { askedRatio } from './askedRatio';
import type { CardPlace } from './cardActions';
import { cardView } from './cardView';
import { PoseCardOverlay } from './PoseCardOverlay';
import styles from './TaskCard.module.css';
import { TaskCardBody } from './TaskCardBody';
import { TaskCardMedia } from './TaskCardMedia';
import { TaskCardPreview } from './TaskCardPreview';
import { TaskProgressBar } from './TaskProgressBar';
import { type CardCalls, useTaskCard } from './useTaskCard';

interface TaskCardProps extends CardPlace {
  task: GenerationTask;
  images: string[];
  selected?: boolean;
  /** Read on click, so a page can pass new callbacks at every keystroke without re-rendering the card. */
  calls: RefObject<CardCalls>;
}

/** One request: its picture, status and actions. */
export const TaskCard = memo(Card, isSameCard);

/** The store returns new record objects at every change; a card re-renders only when its own content changed. */
function isSameCard(before: TaskCardProps, after: TaskCardProps): boolean {
  const names = Object.keys(after) as (keyof TaskCardProps)[];
  return names.every(
    (name) =>
      before[name] === after[name] ||
      ((name === 'task' || name === 'images') &&
        JSON.stringify(before[name]) === JSON.stringify(after[name])),
  );
}

function Card({ task, images, selected, calls, ...place }: TaskCardProps) {
  const view = cardView(task, { ...place, images });
  const card = useTaskCard(task, images, view, calls);
  const { step, title, name } = view;
  const isWorkspace = place.appearance === 'workspace';
  const isSaving = card.isSaving || step === 'saving';
  const body = <TaskCardBody key="body" view={view} card={card} />;
  return (
    <article
      className={classNames(styles.card, !isWorkspace && styles.full)}
      aria-label={title}
      data-one-stop
    >
      {/* The Tab key stops at its buttons then, not at the one that closes the card. */}
      {view.needsUser && body}
      <TaskCardMedia
        images={images}
        taskTitle={name}
        failed={step === 'failed' || step === 'unsaved'}
        completed={step === 'done'}
        cancelled={step === 'cancelled' || step === 'stopped' || step === 'waiting'}
        progress={view.progress}
        ratio={frameOf(task)}
        onWhite={task.page === 'white'}
        selected={selected}
        busy={isSaving && images.length > 0 ? '保存中…' : undefined}
        actions={view.needsUser || view.isTerse ? [] : card.buttons}
        onOpen={card.open}
        onDismiss={() => calls.current.onRemove?.(task)}
        onImageContextMenu={(asset) => showMenu(asset, task.title)}
        awaited={view.overlay?.sign === 'busy'}
      >
        {view.overlay ? (
          <PoseCardOverlay {...view.overlay} />
        ) : (
          task.page === 'video' &&
          images[0] && (
            <video
              className={styles.video}
              src={images[0]}
              aria-label={`${title}结果`}
              preload="metadata"
              controls
              muted
            />
          )
        )}
      </TaskCardMedia>
      {images.length > 1 && (
        <ul className={styles.strip} aria-label="本任务图片">
          {images.map((image, index) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: a saved file takes the place of its picture's address
            <li key={index}>
              <button
                type="button"
                aria-label={`预览第 ${index + 1} 张`}
                onClick={(event) => card.open(event, index)}
              >
                <SizedImage
                  src={image}
                  srcSet={scaledPreviews(image)}
                  sizes={scaledPreviews(image) && 'auto'}
                  alt=""
                  loading="lazy"
                  draggable={false}
                />
              </button>
            </li>
          ))}
        </ul>
      )}
      {!isWorkspace && step === 'done' && (
        <div className={styles.whole}>
          <TaskProgressBar completed />
        </div>
      )}
      {!view.needsUser && body}
      {card.previewed !== null && (
        <TaskCardPreview
          view={view}
          card={card}
          images={images}
          index={card.previewed}
          isTold={isWorkspace}
        />
      )}
    </article>
  );
}

/** White-background shots get a white frame, videos a square one. */
function frameOf(task: GenerationTask): number | undefined {
  if (task.page === 'white') return 3 / 4;
  return task.page?.startsWith('video') ? 1 : askedRatio(task);
}

/** The system's own menu, to copy the picture or to open its file. */
function showMenu(asset: string, title = ''): void {
  void globalThis.orvanta
    ?.showMediaContextMenu({ asset, suggestedName: title || '生成图片' })
    .catch(() => {});
}
