import { Folder } from 'lucide-react';
import styles from './FolderPath.module.css';

/** A read-only folder path. A long path is truncated at its start, since its end tells folders apart. */
export function FolderPath({ path, placeholder }: { path: string; placeholder: string }) {
  const text = path || placeholder;
  return (
    <div className={styles.path} title={text}>
      <Folder aria-hidden />
      <span>
        <bdi>{text}</bdi>
      </span>
    </div>
  );
}
