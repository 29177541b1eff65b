import { type MouseEventHandler, type ReactNode, useState } from 'react';
import { frameRatio } from '../../ui/frameRatio';
import { isTooLarge } from '../../ui/isTooLarge';
import { PictureTile, type TileAction } from '../../ui/PictureTile';
import { useBrokenPicture } from '../../ui/useBrokenPicture';
import { isUnknownFormat } from './isUnknownFormat';
import styles from './TaskCardMedia.module.css';
import { TaskStatusGlyph } from './TaskStatusGlyph';

interface TaskCardMediaProps {
  /** The first is shown. */
  images: readonly string[];
  taskTitle?: string;
  failed?: boolean;
  completed?: boolean;
  cancelled?: boolean;
  /** Percent, when known. */
  progress?: number;
  /** What the caption doesn't say. Shown in the frame while there is no picture and no percentage. */
  pendingLabel?: string;
  /** Width to height of the pictures. Without it the frame is 3:4 until a picture has loaded. */
  ratio?: number;
  /** Fills the frame around a white-background shot with white. */
  onWhite?: boolean;
  selected?: boolean;
  /** Label for work on an existing picture, such as "保存中…". */
  busy?: string;
  actions?: readonly TileAction[];
  onOpen: MouseEventHandler;
  onDismiss?: () => void;
  onImageContextMenu?: (image: string) => void;
  /** Replaces the picture and the glyph. */
  children?: ReactNode;
  /** `children` stand for a picture that is being generated. */
  awaited?: boolean;
}

const brokenLabel = (image: string): string =>
  isUnknownFormat(image) ? '文件格式未知，已保存为 .bin' : '图片加载失败';

/** A task's picture, in a frame that keeps its aspect ratio while loading. */
export function TaskCardMedia(props: TaskCardMediaProps) {
  const { images, taskTitle = '任务', failed, completed, cancelled, children, awaited } = props;
  const progress = awaited ? undefined : props.progress;
  const [broken, setBroken] = useBrokenPicture();
  const [seenRatio, setSeenRatio] = useState(3 / 4);
  const [image = ''] = images;
  const [isDrawn, setIsDrawn] = useState(image !== '');
  const isBroken = image !== '' && image === broken;
  const src = children || isBroken ? '' : image;
  // The progress stays until the first picture can be drawn, so that the frame is never blank in between.
  const isAwaited = src ? !isDrawn : !completed && !children && !isBroken;
  const isWorking = awaited || (isAwaited && !failed && !cancelled);
  const glyph = !src && !(isWorking && progress !== undefined) && (
    <TaskStatusGlyph
      failed={failed || isBroken}
      completed={completed}
      cancelled={cancelled}
      pendingLabel={isBroken ? brokenLabel(image) : props.pendingLabel}
    />
  );
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the picture's own menu; the keyboard finds its entries on the card
    <div
      className={styles.media}
      onErrorCapture={() => setBroken(image)}
      onLoadCapture={({ target }) => {
        if (!(target instanceof HTMLImageElement)) return;
        if (isTooLarge(target)) return setBroken(image);
        setSeenRatio(target.naturalWidth / target.naturalHeight);
        const draw = () => setIsDrawn(true);
        target.decode().then(draw, draw);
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
