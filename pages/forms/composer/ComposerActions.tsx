import { type ReactNode, useState } from 'react';
import { Button } from '../../ui/Button';
import { classNames } from '../../ui/classNames';
import { StatusLine } from '../../ui/StatusLine';
import type { Message } from '../../ui/Tone';
import styles from './ComposerActions.module.css';
import { pointsLabelText } from './pointsLabelText';

interface ComposerActionsProps {
  /** The page's price sentence. */
  pointsLabel: string;
  submitLabel: string;
  /** A string gives the reason. */
  disabled: boolean | string;
  loading: boolean;
  onSubmit: () => void;
  error: string;
  notice: string | Message;
  children: ReactNode;
}

/** The composer's footer: price and button, with messages above them so that they never move. */
export function ComposerActions(props: ComposerActionsProps) {
  const { pointsLabel, submitLabel, disabled, loading, onSubmit, error, notice, children } = props;
  const points = pointsLabelText(pointsLabel);
  // Keep the price's space during a new quote, so the button doesn't move.
  const [lastPoints, setLastPoints] = useState(points);
  if (points && points !== lastPoints) setLastPoints(points);
  const [amount = '', unit = ''] = /^(\d[\d.]*)\s*(.*)$/.exec(lastPoints)?.slice(1) ?? ['', lastPoints];
  return (
    <div className={styles.foot}>
      {children}
      {error ? <StatusLine message={error} tone="error" /> : <StatusLine message={notice} tone="warning" />}
      <div className={styles.row}>
        {lastPoints && (
          <p className={classNames(styles.points, !points && styles.unknown)}>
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
    </div>
  );
}
