import type { ReactNode } from 'react';
import { Button } from '../../ui/Button';
import { StatusLine } from '../../ui/StatusLine';
import styles from './ComposerActions.module.css';
import { pointsLabelText } from './pointsLabelText';

interface ComposerActionsProps {
  /** The page's price sentence. */
  pointsLabel: string;
  submitLabel: string;
  /** A text says why nothing can be sent. */
  disabled: boolean | string;
  loading: boolean;
  onSubmit: () => void;
  error: string;
  notice: string;
  children: ReactNode;
}

/** The foot of a composer: the price and the button, and what the user has to know about them. */
export function ComposerActions(props: ComposerActionsProps) {
  const { pointsLabel, submitLabel, disabled, loading, onSubmit, error, notice, children } = props;
  const points = pointsLabelText(pointsLabel);
  const [amount = '', unit = ''] = /^(\d[\d.]*)\s*(.*)$/.exec(points)?.slice(1) ?? ['', points];
  return (
    <div className={styles.foot}>
      <div className={styles.row}>
        {points && (
          <p className={styles.points}>
            {amount && <b>{amount}</b>} {unit}
          </p>
        )}
        <Button
          look="strong"
          size="large"
          className={styles.submit}
          disabled={disabled}
          busy={loading}
          busyText={submitLabel}
          onClick={onSubmit}
        >
          {submitLabel}
        </Button>
      </div>
      {children}
      <StatusLine message={error || notice} tone={error ? 'error' : 'warning'} />
    </div>
  );
}
