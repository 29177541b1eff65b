/*
 * Draws one output with its frame, progress bar, caption and actions, for batch cards and for the
 * shown task alike. It reads nothing from the store: callers pass the view, the save action and a
 * callback that opens the preview. The picture takes one of two paths. Without a task the saved
 * file goes straight to `TaskCardMedia`; with a task and a result, `PoseResultImage` is rendered
 * inside it and may use the saved file first.
 */
import type { ReactNode } from 'react';
import type { PoseTask } from '../../../../contracts/pose/PoseTask';
import { TaskCardMedia } from '../../../tasks/cards/TaskCardMedia';
import { TaskProgressBar } from '../../../tasks/cards/TaskProgressBar';
import { SAVE_AGAIN_HINT } from '../../../tasks/saving/saveResults';
import { classNames } from '../../../ui/classNames';
import { StatusChip } from '../../../ui/StatusChip';
import { isPoseResultViewable } from '../results/poseSnapshots';
import type { PoseResultApi } from '../results/resolvePoseResultUrl';
import { attemptOf, type SavedPoseTask } from '../results/savedPictures';
import { PoseResultImage } from './PoseResultImage';
import type { PosePreviewRequest } from './PoseResultPreviewDialog';
import styles from './PoseResultsWall.module.css';
import type { PoseTileView } from './poseCardView';

export type OpenPosePreview = (request: PosePreviewRequest) => void;

interface PoseTileProps {
  api: PoseResultApi;
  /**
   * May be missing while a saved file exists; the tile then shows that file, without the view and
   * save actions.
   */
  task?: PoseTask;
  /** Its saved file is shown at once, and the service's picture once that has a newer one. */
  saved?: SavedPoseTask;
  view: PoseTileView;
  title: string;
  tooltip?: string;
  image: { alt: string; label: string };
  save: { label: string; isSaving: boolean; isSaved: boolean; disabled: boolean; run(): void };
  onPreview: OpenPosePreview;
  /** Lines under the title. */
  children?: ReactNode;
}

/** One output: its picture or its state, the actions on it, and its caption. */
export function PoseTile({
  api,
  task,
  saved,
  view,
  title,
  tooltip,
  image,
  save,
  onPreview,
  children,
}: PoseTileProps) {
  const { tone, result } = view;
  // A warning sets neither flag. It is passed as `cancelled` instead, and the progress bar is left
  // out for it.
  const ended = { failed: tone === 'error', completed: tone === 'success' };
  // Falsy unless there is both a task and a result, and the actions and the service's picture
  // depend on it. A result that isn't viewable keeps its actions, with the view action disabled.
  const preview = task &&
    result && {
      disabled: !isPoseResultViewable(task, result),
      // Hands over the result as it is now; the dialog compares its `attemptCount` with the store
      // to notice a newer generation.
      open: () => onPreview({ mainTaskId: task.mainTaskId, item: result }),
    };
  // Once the task is there, this file is used only if its attempt equals that of the task. A file
  // saved from an earlier attempt is passed on as '', so the service is asked and the old picture
  // doesn't appear as the new result.
  const savedPicture = saved?.pictureUrl ?? '';
  // A result still awaiting its quality check overrides the caller's label, so the user knows what
  // is being saved.
  const saveLabel = task?.status === 'quality_pending' ? '保存待验图' : save.label;
  return (
    <article className={styles.tile} aria-label={title} data-one-stop>
      <TaskCardMedia
        images={task || !savedPicture ? [] : [savedPicture]}
        taskTitle={title}
        ratio={3 / 4}
        {...ended}
        cancelled={tone === 'warning'}
        pendingLabel={view.waitingLabel}
        busy={save.isSaving ? '保存中…' : undefined}
        onOpen={() => onPreview({ savedPicture })}
        actions={
          preview
            ? [
                { label: '查看', disabled: preview.disabled, onClick: preview.open },
                {
                  kind: 'save',
                  label: saveLabel,
                  tooltip: save.isSaved ? SAVE_AGAIN_HINT : undefined,
                  disabled: save.disabled,
                  onClick: save.run,
                },
              ]
            : []
        }
      >
        {task && result && preview && (
          <PoseResultImage
            api={api}
            mainTaskId={task.mainTaskId}
            item={result}
            savedPicture={saved?.attempt === attemptOf(task) ? savedPicture : ''}
            alt={image.alt}
            preview={{ ...preview, label: image.label }}
          />
        )}
      </TaskCardMedia>
      {/* A frame without a picture has the bar inside it. */}
      <div className={classNames(styles.progress, tone !== 'working' && styles.quiet)}>
        {result && tone !== 'warning' && <TaskProgressBar {...ended} />}
      </div>
      <div className={styles.caption}>
        <span title={tooltip}>{title}</span>
        <StatusChip bare label={view.badge} tone={tone} />
      </div>
      {view.errorCode && <p className={styles.line}>{view.errorCode}</p>}
      {children}
    </article>
  );
}
