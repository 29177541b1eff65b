import { Folder } from 'lucide-react';
import styles from './FolderPath.module.css';

/** A folder that can be read, not typed. When it is too long it loses its head: the end tells folders apart. */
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
