import { Check, ImageOff, Minus } from 'lucide-react';
import { classNames } from '../../ui/classNames';
import styles from './TaskStatusGlyph.module.css';

interface TaskStatusGlyphProps {
  failed?: boolean;
  completed?: boolean;
  /** Cancelled: neither running nor failed. */
  cancelled?: boolean;
  pendingLabel?: string;
}

/** The placeholder in a task's frame while there is no picture. */
export function TaskStatusGlyph(props: TaskStatusGlyphProps) {
  const { failed, completed, cancelled, pendingLabel } = props;
  const Sign = (failed && ImageOff) || (completed && Check) || (cancelled && Minus) || null;
  return (
    <span className={classNames(styles.glyph, failed && styles.failed)}>
      {Sign && <Sign aria-hidden />}
      {pendingLabel}
    </span>
  );
}
