import type { LucideIcon } from 'lucide-react';
import styles from './SectionList.module.css';

interface SectionListProps<Key extends string> {
  /** Also its accessible name. */
  title: string;
  sections: readonly { key: Key; label: string; icon?: LucideIcon; note?: string }[];
  current: Key;
  onSelect: (key: Key) => void;
}

/** A column that names the sections of a page, of which one is shown beside it. */
export function SectionList<Key extends string>(props: SectionListProps<Key>) {
  const { title, sections, current, onSelect } = props;
  return (
    <nav className={styles.list} aria-label={title}>
      <h2>{title}</h2>
      {sections.map(({ key, label, icon: Icon, note }) => (
        <button key={key} type="button" aria-current={key === current} onClick={() => onSelect(key)}>
          {Icon && <Icon aria-hidden />}
          {label}
          {note && <small>{note}</small>}
        </button>
      ))}
    </nav>
  );
}
