import { useState } from 'react';
import type { AskedPicture } from '../../forms/batch/PictureBatch';
import { acceptedImageFiles } from '../../ui/acceptedImageFiles';
import { DropArea } from '../../ui/DropArea';
import { StatusLine } from '../../ui/StatusLine';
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
  const [skipped, setSkipped] = useState(0);
  const choose = (files: readonly File[]) => {
    setSkipped(0);
    onChoose(files);
  };
  /** The drop area has already taken the usable files and silently skipped the rest. */
  const countSkipped = ({ files }: DataTransfer) => {
    if (files.length > 0) setSkipped(files.length - acceptedImageFiles(files).length);
  };
  return (
    <section
      aria-label="商品图"
      data-field="photos"
      onDrop={({ dataTransfer }) => countSkipped(dataTransfer)}
      onPaste={({ clipboardData }) => countSkipped(clipboardData)}
    >
      <h2 className={styles.head}>
        商品图 <small>{progressText(photos) || 'JPG / PNG / WEBP · 支持多选'}</small>
      </h2>
      <PhotoPreviews photos={photos} onRemove={onRemove} />
      <DropArea
        label="批量上传商品图"
        multiple
        onFiles={choose}
        onClear={photos.length > 0 ? () => choose([]) : undefined}
      >
        <UploadLabel>批量上传商品图</UploadLabel>
        <span>
          {photos.length > 0 ? `已选择 ${photos.length} 个文件，重新选择会替换` : '支持多选 JPG / PNG / WEBP'}
        </span>
      </DropArea>
      <StatusLine
        className={styles.skipped}
        message={skipped > 0 ? `已跳过 ${skipped} 个文件：仅支持 JPG / PNG / WEBP` : ''}
        tone="warning"
      />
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
