import { Folder } from 'lucide-react';
import styles from './FolderPath.module.css';

interface FolderPathProps {
  path: string;
  placeholder: string;
  /** Makes the path a button. */
  onOpen?: () => void;
}

/** A folder path that can't be edited. A long path is truncated at its start, since its end tells folders apart. */
export function FolderPath({ path, placeholder, onOpen }: FolderPathProps) {
  const text = path || placeholder;
  const content = (
    <>
      <Folder aria-hidden />
      <span>
        <bdi>{text}</bdi>
      </span>
    </>
  );
  return path && onOpen ? (
    <button type="button" className={styles.path} title={text} onClick={onOpen}>
      {content}
      <b>打开目录</b>
    </button>
  ) : (
    <div className={styles.path} title={text}>
      {content}
    </div>
  );
}
