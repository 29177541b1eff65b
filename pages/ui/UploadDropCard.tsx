import { Image } from 'lucide-react';
import { classNames } from './classNames';
import { DropArea } from './DropArea';
import { FilePreviewImage } from './FilePreviewImage';
import styles from './UploadDropCard.module.css';

interface UploadDropCardProps {
  title: string;
  note: string;
  /** Highlights the note. */
  required?: boolean;
  wide?: boolean;
  compact?: boolean;
  files?: readonly File[];
  onFilesSelected: (files: File[]) => void;
}

/** An upload card for one kind of picture, with a preview of the first file. */
export function UploadDropCard({
  title,
  note,
  required = false,
  wide = false,
  compact = false,
  files = [],
  onFilesSelected,
}: UploadDropCardProps) {
  const [first] = files;
  return (
    <DropArea
      label={title}
      multiple={wide || title.includes('参考')}
      onFiles={onFilesSelected}
      onClear={first && (() => onFilesSelected([]))}
      className={classNames(styles.card, wide && styles.wide, compact && styles.compact)}
    >
      <span className={styles.preview}>
        {first ? <FilePreviewImage file={first} alt="" /> : <Image aria-hidden />}
      </span>
      <span className={styles.text}>
        <b>{title}</b>
        <span className={classNames(required && !first && styles.required)}>
          {first ? `已选择 ${files.length} 个` : note}
        </span>
        {first && <span className={styles.name}>{first.name}</span>}
      </span>
    </DropArea>
  );
}
