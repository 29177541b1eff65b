import { Check, TriangleAlert, X } from 'lucide-react';
import type { MouseEvent, ReactNode } from 'react';
import type { AskedPicture } from '../../forms/batch/PictureBatch';
import type { CardState } from '../../tasks/cards/cardState';
import { classNames } from '../../ui/classNames';
import { FilePreviewImage } from '../../ui/FilePreviewImage';
import { onFirstClick } from '../../ui/onFirstClick';
import { Ring } from '../../ui/Ring';
import { StatusChip } from '../../ui/StatusChip';
import { Toolbar, ToolbarItem } from '../../ui/Toolbar';
import styles from './PhotoPreviews.module.css';

/** Keyed by identity: two files can have the same name, size and date. */
const keys = new WeakMap<File, number>();
let lastKey = 0;
function keyOf(photo: File): number {
  const key = keys.get(photo) ?? ++lastKey;
  keys.set(photo, key);
  return key;
}

/** Moves focus to the next photo when one is removed with the keyboard. */
function leaveTile({ currentTarget }: MouseEvent): void {
  const tile = currentTarget.closest('li');
  const next = tile?.nextElementSibling ?? tile?.previousElementSibling;
  next?.querySelector('button')?.focus({ preventScroll: true });
}

interface PhotoPreviewsProps {
  photos: readonly AskedPicture<File>[];
  onRemove: (photo: File) => void;
}

/** The chosen photos, each with the state of its picture. */
export function PhotoPreviews({ photos, onRemove }: PhotoPreviewsProps) {
  if (photos.length === 0) return null;
  return (
    <Toolbar label="逐张删除">
      <ul className={styles.photos} aria-label="已选商品图">
        {photos.map(({ source: photo, state }, index) => (
          <li key={keyOf(photo)} title={[photo.name, state?.word, state?.message].filter(Boolean).join('\n')}>
            <span className={styles.picture}>
              <FilePreviewImage file={photo} alt={`商品图 ${index + 1}：${photo.name}`} />
              {state && <PhotoState {...state} />}
              <ToolbarItem>
                <button
                  type="button"
                  className={styles.remove}
                  aria-label={`删除商品图 ${index + 1}：${photo.name}`}
                  onClick={onFirstClick((event) => {
                    leaveTile(event);
                    onRemove(photo);
                  })}
                >
                  <X aria-hidden />
                </button>
              </ToolbarItem>
            </span>
            <span className={styles.name}>{photo.name}</span>
          </li>
        ))}
      </ul>
    </Toolbar>
  );
}

const signs: Partial<Record<CardState['tone'], ReactNode>> = {
  working: <Ring small />,
  success: <Check aria-hidden />,
  warning: <TriangleAlert aria-hidden />,
};

/** Only failures have short words; the others don't fit. */
function PhotoState({ tone, word }: CardState) {
  const sign = signs[tone];
  if (sign) {
    return (
      <span className={classNames(styles.sign, styles[tone])} role="img" aria-label={word}>
        {sign}
      </span>
    );
  }
  return (
    <span className={styles.word}>
      <StatusChip bare label={word} tone={tone} />
    </span>
  );
}
