import { X } from 'lucide-react';
import { useRef, useState } from 'react';
import { POSE_PHOTO_TYPES } from '../../../../contracts/pose/poseAssets';
import { ImageSourcePicker } from '../../../library/MediaSourcePicker';
import { classNames } from '../../../ui/classNames';
import { FileChooser } from '../../../ui/FileChooser';
import { FilePreviewImage } from '../../../ui/FilePreviewImage';
import { IconButton } from '../../../ui/IconButton';
import { Picture } from '../../../ui/Picture';
import { StatusLine } from '../../../ui/StatusLine';
import { UploadLabel } from '../../../ui/UploadLabel';
import { useFileDrop } from '../../../ui/useFileDrop';
import { usePastedFiles } from '../../../ui/usePastedFiles';
import styles from './PoseComposer.module.css';

interface ModelPhotoProps {
  photo: File | null;
  disabled: boolean;
  onChange: (photo: File | null) => void;
}

/** The one model photo: from the computer or the asset library, dropped or pasted. A new one replaces it. */
export function ModelPhoto({ photo, disabled, onChange }: ModelPhotoProps) {
  const section = useRef<HTMLElement>(null);
  const chooser = useRef<HTMLInputElement>(null);
  const [isPicking, setPicking] = useState(false);
  const [notice, setNotice] = useState('');
  const take = (files: readonly File[]) => {
    if (disabled) return;
    const file = files.find(({ type }) => POSE_PHOTO_TYPES.includes(type.toLowerCase()));
    setNotice(file ? '' : '不支持这种格式，请选择 JPEG、PNG 或 AVIF 图片');
    if (file) onChange(file);
  };
  const drop = useFileDrop(take, disabled);
  usePastedFiles(section, take);

  return (
    <section ref={section} aria-label="上传模特图" data-field="photo" {...drop.target}>
      <h2 className={styles.head}>上传模特图</h2>
      <div className={classNames(styles.photo, drop.over && styles.over, !photo && styles.vacant)}>
        <button type="button" aria-disabled={disabled || undefined} onClick={() => setPicking(!disabled)}>
          {photo && (
            <Picture alt="" ratio="3 / 4" className={styles.filePicture}>
              <FilePreviewImage file={photo} alt="" />
            </Picture>
          )}
          <span>
            {photo ? <b>{photo.name}</b> : <UploadLabel>上传客户模特图</UploadLabel>}
            <small>JPEG、PNG 或 AVIF，不超过 20 MB</small>
          </span>
        </button>
        {photo && (
          <IconButton
            icon={X}
            size="small"
            label="删除模特图"
            className={styles.remove}
            disabled={disabled}
            onClick={() => onChange(null)}
          />
        )}
      </div>
      <StatusLine className={styles.below} message={notice} tone="warning" />
      <FileChooser ref={chooser} accept={POSE_PHOTO_TYPES.join()} onFiles={take} />
      {isPicking && (
        <ImageSourcePicker
          acceptedTypes={POSE_PHOTO_TYPES}
          onFiles={take}
          onComputer={() => chooser.current?.click()}
          onClose={() => setPicking(false)}
        />
      )}
    </section>
  );
}
