import { ChevronLeft, ChevronRight } from 'lucide-react';
import { Button } from './Button';
import { IconButton } from './IconButton';
import styles from './Pager.module.css';
import { visiblePageNumbers } from './visiblePageNumbers';

interface PagerProps {
  /** From 1. */
  page: number;
  pageCount: number;
  /** For example "共 128 条". */
  summary?: string;
  /** Replaces the default page numbers. A text marks a gap and is its key. */
  entries?: readonly (number | string)[];
  disabled?: boolean;
  onChange: (page: number) => void;
}

export function Pager({ page, pageCount, summary, entries, disabled = false, onChange }: PagerProps) {
  return (
    <nav className={styles.pager} aria-label="分页">
      <span className={styles.summary}>{summary}</span>
      <IconButton
        icon={ChevronLeft}
        size="small"
        label="上一页"
        disabled={disabled || page <= 1}
        onClick={() => onChange(page - 1)}
      />
      {(entries ?? visiblePageNumbers(page, pageCount)).map((entry) =>
        typeof entry === 'number' ? (
          <Button
            key={entry}
            look="quiet"
            size="small"
            className={styles.page}
            disabled={disabled}
            aria-label={`第 ${entry} 页`}
            aria-current={entry === page ? 'page' : undefined}
            onClick={() => onChange(entry)}
          >
            {entry}
          </Button>
        ) : (
          <span key={entry} className={styles.gap}>
            …
          </span>
        ),
      )}
      <IconButton
        icon={ChevronRight}
        size="small"
        label="下一页"
        disabled={disabled || page >= pageCount}
        onClick={() => onChange(page + 1)}
      />
    </nav>
  );
}
