/*
 * Stacks a reference's picture, label and file name, with `hint` as a last line unless it is
 * empty. It keeps no state of its own.
 */
import type { ComposerImageRef } from './ComposerImageRef';
import styles from './ReferenceHoverPreview.module.css';
import { ReferencePicture } from './ReferencePicture';

/** A tile's uncropped picture and file name. */
export function ReferenceHoverPreview({ image, hint }: { image: ComposerImageRef; hint: string }) {
  return (
    <div className={styles.look}>
      <ReferencePicture image={image} />
      <p>{image.label}</p>
      <small>{image.fileName}</small>
      {hint && <small>{hint}</small>}
    </div>
  );
}
