import { type ReactNode, useState } from 'react';
import { Button } from '../../ui/Button';
import { classNames } from '../../ui/classNames';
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

/** The foot of a composer: the price and the button, and over them, so that they never move, what there is to know. */
export function ComposerActions(props: ComposerActionsProps) {
  const { pointsLabel, submitLabel, disabled, loading, onSubmit, error, notice, children } = props;
  const points = pointsLabelText(pointsLabel);
  // A price that is asked for anew keeps its room: the button stands still.
  const [lastPoints, setLastPoints] = useState(points);
  if (points && points !== lastPoints) setLastPoints(points);
  const [amount = '', unit = ''] = /^(\d[\d.]*)\s*(.*)$/.exec(lastPoints)?.slice(1) ?? ['', lastPoints];
  return (
    <div className={styles.foot}>
      {children}
      <StatusLine message={error || notice} tone={error ? 'error' : 'warning'} />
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
