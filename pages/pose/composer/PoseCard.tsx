import { Check, X } from 'lucide-react';
import type { MouseEvent, MouseEventHandler, ReactElement } from 'react';
import { classNames } from '../../ui/classNames';
import { FilePreviewImage } from '../../ui/FilePreviewImage';
import { IconButton } from '../../ui/IconButton';
import { Picture } from '../../ui/Picture';
import { ToolbarItem } from '../../ui/Toolbar';
import styles from './PoseCard.module.css';

/** What cards need of the selection. Absent while the user only browses. */
export interface PoseSelecting {
  keys: readonly string[];
  disabled: boolean;
  toggle(key: string): void;
}

interface PoseCardProps {
  title: string;
  number?: string;
  src?: string;
  /** Shown while there is no address. */
  file?: File;
  /** Shown when there is neither. */
  missingText?: string;
  /** A line under the title. */
  status?: string;
  /** Without it the card is a plain figure. */
  press?: {
    label: string;
    isSelected?: boolean;
    disabled: boolean;
    onClickCapture?: MouseEventHandler;
    onPress(event: MouseEvent): void;
  };
  /** Deletes the pose. */
  remove?: { label: string; disabled: boolean; onClick(): void };
  /** In a wall whose cards are one tab stop. */
  tabIndex?: 0 | -1;
  /** In a `Toolbar`. */
  isToolbarItem?: boolean;
}

export function togglePress(
  selecting: PoseSelecting | undefined,
  key: string,
  title: string,
): PoseCardProps['press'] {
  if (!selecting) return undefined;
  const place = selecting.keys.indexOf(key) + 1;
  return {
    label: place > 0 ? `${title}，第 ${place} 个已选姿势` : `${title}，选择姿势`,
    isSelected: place > 0,
    disabled: selecting.disabled,
    onPress: () => selecting.toggle(key),
  };
}

export function PoseCard({
  title,
  number,
  src,
  file,
  missingText = '暂无预览',
  status,
  press,
  remove,
  tabIndex = 0,
  isToolbarItem = false,
}: PoseCardProps) {
  const asItem = (button: ReactElement) => (isToolbarItem ? <ToolbarItem>{button}</ToolbarItem> : button);
  return (
    // A card without a button takes the focus itself, so that the keyboard can scroll through the poses.
    <figure
      className={classNames(styles.card, press?.isSelected && styles.selected)}
      tabIndex={press ? undefined : tabIndex}
    >
      <Picture src={src} alt="" ratio="3 / 4" className={styles.picture}>
        {!src && (file ? <FilePreviewImage file={file} alt="" /> : missingText)}
      </Picture>
      {press &&
        asItem(
          <button
            type="button"
            tabIndex={isToolbarItem ? undefined : tabIndex}
            className={styles.press}
            aria-label={press.label}
            aria-pressed={press.isSelected}
            aria-disabled={press.disabled || undefined}
            onClickCapture={press.onClickCapture}
            onClick={(event) => !press.disabled && press.onPress(event)}
          >
            <span className={styles.badge}>{press.isSelected && <Check aria-hidden />}</span>
          </button>,
        )}
      {remove &&
        asItem(<IconButton icon={X} look="plain" size="small" className={styles.corner} {...remove} />)}
      <figcaption>
        <span className={styles.caption}>
          {number && <small>{number}</small>}
          <span>{title}</span>
        </span>
        {status && <small className={styles.status}>{status}</small>}
      </figcaption>
    </figure>
  );
}
