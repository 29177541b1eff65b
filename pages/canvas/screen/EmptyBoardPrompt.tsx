import { Plus } from 'lucide-react';
import styles from './EmptyBoardPrompt.module.css';

export function EmptyBoardPrompt({ onOpenInsertMenu }: { onOpenInsertMenu: () => void }) {
  return (
    <button
      type="button"
      className={styles.prompt}
      onDoubleClick={onOpenInsertMenu}
      // A click without a pointer comes from Enter or Space.
      onClick={(event) => event.detail === 0 && onOpenInsertMenu()}
    >
      <Plus aria-hidden />
      双击画布添加新卡片
    </button>
  );
}
