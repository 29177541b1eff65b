import { memo, useEffect, useRef, useState } from 'react';
import { FilePreviewImage } from '../../../ui/FilePreviewImage';
import styles from './FileThumbnail.module.css';

interface FileThumbnailProps {
  file: File;
  label: string;
  large?: boolean;
}

/** A run has hundreds of thumbnails, so a photo is decoded only when it scrolls into view. */
export const FileThumbnail = memo(function FileThumbnail({ file, label, large = false }: FileThumbnailProps) {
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
      <figcaption>{label}</figcaption>
    </figure>
  );
});
