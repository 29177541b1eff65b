import { Check } from 'lucide-react';
import type { CardState } from '../../tasks/cardState';
import type { AskedPicture } from '../../tasks/nextPress';
import { classNames } from '../../ui/classNames';
import { FilePreviewImage } from '../../ui/FilePreviewImage';
import { Ring } from '../../ui/Ring';
import { StatusChip } from '../../ui/StatusChip';
import styles from './PhotoPreviews.module.css';

/** The chosen photos, each with the state of its picture. */
export function PhotoPreviews({ photos }: { photos: readonly AskedPicture<File>[] }) {
  if (photos.length === 0) return null;
  return (
    <ul className={styles.photos} aria-label="已选商品图">
      {photos.map(({ source: photo, state }, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: the same photo can be chosen twice, and none changes its place
        <li key={index} title={[photo.name, state?.word, state?.message].filter(Boolean).join('\n')}>
          <span className={styles.picture}>
            <FilePreviewImage file={photo} alt={`商品图 ${index + 1}：${photo.name}`} />
            {state && <PhotoState {...state} />}
          </span>
          <span className={styles.name}>{photo.name}</span>
        </li>
      ))}
    </ul>
  );
}

/** What goes well needs no more than its sign; what went wrong says so. */
function PhotoState({ tone, word }: CardState) {
  if (tone === 'working' || tone === 'success') {
    return (
      <span className={classNames(styles.sign, styles[tone])} role="img" aria-label={word}>
        {tone === 'working' ? <Ring small /> : <Check aria-hidden />}
      </span>
    );
  }
  return (
    <span className={styles.word}>
      <StatusChip bare label={word} tone={tone} />
    </span>
  );
}
