import { type ReactNode, useState } from 'react';
import { frameRatio } from '../../ui/frameRatio';
import { PictureTile, type TileAction } from '../../ui/PictureTile';
import styles from './TaskCardMedia.module.css';
import { TaskStatusGlyph } from './TaskStatusGlyph';

interface TaskCardMediaProps {
  /** The first is shown. */
  images: readonly string[];
  taskTitle?: string;
  failed?: boolean;
  completed?: boolean;
  cancelled?: boolean;
  /** Percent, while somebody knows. */
  progress?: number;
  /** Says in the frame what goes on, as long as there is no picture and no percentage. */
  pendingLabel?: string;
  /** Width to height of the pictures. Without it the frame is 3:4 until a picture tells. */
  ratio?: number;
  /** Shots on white go on in white where the frame is larger. */
  onWhite?: boolean;
  selected?: boolean;
  /** Work on the picture that is there, such as "保存中…". */
  busy?: string;
  actions?: readonly TileAction[];
  onOpen: () => void;
  onDismiss?: () => void;
  onImageContextMenu?: (image: string) => void;
  /** Takes the place of picture and glyph. */
  children?: ReactNode;
}

/** The picture of a task, in a frame of its shape from the first moment to the last. */
export function TaskCardMedia(props: TaskCardMediaProps) {
  const { images, taskTitle = '任务', failed, completed, cancelled, progress, children } = props;
  const [broken, setBroken] = useState('');
  const [seenRatio, setSeenRatio] = useState(3 / 4);
  const [image = ''] = images;
  const isBroken = image !== '' && image === broken;
  const src = children || isBroken ? '' : image;
  const isWorking = !src && !children && !isBroken && !failed && !completed && !cancelled;
  const glyph = !src && !(isWorking && progress !== undefined) && (
    <TaskStatusGlyph
      failed={failed || isBroken}
      completed={completed}
      cancelled={cancelled}
      pendingLabel={isBroken ? '图片加载失败' : props.pendingLabel}
    />
  );
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the picture's own menu; the keyboard finds its entries on the card
    <div
      className={styles.media}
      onErrorCapture={() => setBroken(image)}
      onLoadCapture={({ target }) => {
        if (target instanceof HTMLImageElement) setSeenRatio(target.naturalWidth / target.naturalHeight);
      }}
      onContextMenu={(event) => {
        if (!src || !props.onImageContextMenu) return;
        event.preventDefault();
        event.stopPropagation();
        props.onImageContextMenu(src);
      }}
    >
      <PictureTile
        src={src || undefined}
        alt={`${taskTitle}结果`}
        ratio={String(frameRatio(props.ratio ?? seenRatio))}
        whole={props.onWhite && src !== ''}
        selected={props.selected}
        progress={isWorking ? (progress ?? null) : undefined}
        busy={props.busy}
        actions={props.actions}
        onOpen={src ? props.onOpen : undefined}
        onDismiss={props.onDismiss}
        dismissLabel="关闭任务卡片"
      >
        {children || glyph}
      </PictureTile>
    </div>
  );
}
