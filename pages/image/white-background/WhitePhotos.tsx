import type { AskedPicture } from '../../forms/batch/PictureBatch';
import { DropArea } from '../../ui/DropArea';
import { UploadLabel } from '../../ui/UploadLabel';
import { PhotoPreviews } from './PhotoPreviews';
import styles from './WhitePhotos.module.css';

interface WhitePhotosProps {
  photos: readonly AskedPicture<File>[];
  onChoose: (files: readonly File[]) => void;
  onRemove: (photo: File) => void;
}

/** The chosen photos and their progress. */
export function WhitePhotos({ photos, onChoose, onRemove }: WhitePhotosProps) {
  return (
    <section aria-label="商品图" data-field="photos">
      <h2 className={styles.head}>
        商品图 <small>{photos.length > 0 && (progressText(photos) || 'JPG / PNG / WEBP · 支持多选')}</small>
      </h2>
      <PhotoPreviews photos={photos} onRemove={onRemove} />
      <DropArea
        label="批量上传商品图"
        multiple
        // A choice replaces the photos, which a paste by mistake must not do.
        takesPastes={photos.length === 0}
        onFiles={onChoose}
        onClear={photos.length > 0 ? () => onChoose([]) : undefined}
      >
        <UploadLabel>批量上传商品图</UploadLabel>
        <span>
          {photos.length > 0 ? `已选择 ${photos.length} 个文件，重新选择会替换` : '支持多选 JPG / PNG / WEBP'}
        </span>
      </DropArea>
    </section>
  );
}

/** A one-line summary, since fifty cards don't fit the window. */
function progressText(photos: readonly AskedPicture<File>[]): string {
  const count = (step: string) => photos.filter(({ state }) => state?.step === step).length;
  const [done, failed] = [count('done'), count('failed')];
  if (photos.every(({ state }) => !state)) return '';
  return `已完成 ${done}/${photos.length} 张${failed > 0 ? `，失败 ${failed} 张` : ''}`;
}
