import { Picture } from '../../ui/Picture';
import type { ComposerImageRef } from './ComposerImageRef';
import styles from './ReferenceHoverPreview.module.css';

/** What a small tile hides: the whole picture and the name of its file. */
export function ReferenceHoverPreview({ image, hint }: { image: ComposerImageRef; hint: string }) {
  return (
    <div className={styles.look}>
      <Picture src={image.url} alt="" />
      <p>{image.label}</p>
      <small>{image.fileName}</small>
      {hint && <small>{hint}</small>}
    </div>
  );
}
