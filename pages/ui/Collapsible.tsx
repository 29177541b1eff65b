import { ChevronRight } from 'lucide-react';
import { type ReactNode, useState } from 'react';
import styles from './Collapsible.module.css';

interface CollapsibleProps {
  title: string;
  /** Shown beside the title, for example the current choice. */
  summary?: ReactNode;
  defaultOpen?: boolean;
  /** A section of a form or page, with a heading's weight. */
  section?: boolean;
  children: ReactNode;
}

/** A collapsible section. Its content stays mounted. */
export function Collapsible({
  title,
  summary,
  defaultOpen = false,
  section = false,
  children,
}: CollapsibleProps) {
  const [open, setOpen] = useState(defaultOpen);
  return (
    <details className={styles.block} open={open} onToggle={(event) => setOpen(event.currentTarget.open)}>
      <summary>
        <ChevronRight aria-hidden />
        {section ? <b>{title}</b> : <span>{title}</span>}
        {summary && <small>{summary}</small>}
      </summary>
      <div className={styles.content}>{children}</div>
    </details>
  );
}
