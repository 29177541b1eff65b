import { Check, TriangleAlert } from 'lucide-react';
import type { ReactNode } from 'react';
import type { AskedPicture } from '../../forms/batch/PictureBatch';
import type { CardState } from '../../tasks/cards/cardState';
import { classNames } from '../../ui/classNames';
import { FilePreviewImage } from '../../ui/FilePreviewImage';
import { fileTileKey, RemoveTileButton } from '../../ui/RemoveTileButton';
import { Ring } from '../../ui/Ring';
import { StatusChip } from '../../ui/StatusChip';
import { Toolbar } from '../../ui/Toolbar';
import styles from './PhotoPreviews.module.css';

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
          <li
            key={fileTileKey(photo)}
            title={[photo.name, state?.word, state?.message].filter(Boolean).join('\n')}
          >
            <span className={styles.picture}>
              <FilePreviewImage file={photo} alt={`商品图 ${index + 1}：${photo.name}`} />
              {state && <PhotoState {...state} />}
              <RemoveTileButton
                label={`删除商品图 ${index + 1}：${photo.name}`}
                onRemove={() => onRemove(photo)}
              />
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
