import { ChevronRight } from 'lucide-react';
import { type ReactNode, useState } from 'react';
import styles from './Collapsible.module.css';

interface CollapsibleProps {
  title: string;
  /** Stands beside the title, for example what is chosen inside. */
  summary?: ReactNode;
  defaultOpen?: boolean;
  children: ReactNode;
}

/** A part that can be folded away. What was typed inside stays. */
export function Collapsible({ title, summary, defaultOpen = false, children }: CollapsibleProps) {
  const [open, setOpen] = useState(defaultOpen);
  return (
    <details className={styles.block} open={open} onToggle={(event) => setOpen(event.currentTarget.open)}>
      <summary>
        <ChevronRight aria-hidden />
        <span>{title}</span>
        {summary && <small>{summary}</small>}
      </summary>
      <div className={styles.content}>{children}</div>
    </details>
  );
}
