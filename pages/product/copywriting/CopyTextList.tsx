import styles from './CopyTextList.module.css';
import type { CopyText } from './CopyTexts';

interface CopyTextListProps {
  texts: readonly CopyText[];
  openId: string;
  unreadIds: readonly string[];
  onOpen(id: string): void;
}

/** The earlier texts of the page, by the product that they were written for. */
export function CopyTextList({ texts, openId, unreadIds, onOpen }: CopyTextListProps) {
  return (
    <nav className={styles.list} aria-label="已生成的文案" data-one-stop>
      {texts.map(({ id, name, content }, place) => {
        const earlier = texts.slice(place + 1).filter((text) => text.name === name).length;
        return (
          <button
            key={id}
            type="button"
            title={content.titleOptions[0]}
            aria-current={id === openId ? 'true' : undefined}
            onClick={() => onOpen(id)}
          >
            <span>{name || '未命名文案'}</span>
            {earlier > 0 && <span>{earlier + 1}</span>}
            {unreadIds.includes(id) && <b>新</b>}
          </button>
        );
      })}
    </nav>
  );
}
