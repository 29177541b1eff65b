import { memo, useEffect, useRef, useState } from 'react';
import { FilePreviewImage } from '../../../ui/FilePreviewImage';
import { RemoveTileButton } from '../../../ui/RemoveTileButton';
import styles from './FileThumbnail.module.css';

interface FileThumbnailProps {
  file: File;
  label: string;
  large?: boolean;
  /** For a tile within a `Toolbar`. */
  onRemove?: (file: File) => void;
}

/** A run has hundreds of thumbnails, so a photo is decoded only when it scrolls into view. */
export const FileThumbnail = memo(function FileThumbnail({
  file,
  label,
  large = false,
  onRemove,
}: FileThumbnailProps) {
  const frame = useRef<HTMLDivElement>(null);
  const [wasSeen, setWasSeen] = useState(false);
  useEffect(() => {
    if (wasSeen || !frame.current) return;
    const observer = new IntersectionObserver((entries) =>
      setWasSeen(entries.some(({ isIntersecting }) => isIntersecting)),
    );
    observer.observe(frame.current);
    return () => observer.disconnect();
  }, [wasSeen]);
  return (
    <figure className={large ? styles.large : styles.small} title={file.name}>
      <div ref={frame}>{wasSeen && <FilePreviewImage file={file} alt="" />}</div>
      {onRemove && <RemoveTileButton label={`删除 ${label}`} onRemove={() => onRemove(file)} />}
      <figcaption>{label}</figcaption>
    </figure>
  );
});
