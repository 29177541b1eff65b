import { classNames } from './classNames';
import styles from './PointPrice.module.css';

interface PointPriceProps {
  /** Empty while the amount isn't known; its place is reserved. */
  points: string;
  /** Stands in place of an unknown amount, or names what it leaves out. */
  note?: string;
  /** While the service is asked for the amount. */
  isAwaited?: boolean;
  /** Keeps the place, so that the button beside it doesn't move. */
  hidden?: boolean;
  /** For the description of the button that it belongs to. */
  id?: string;
}

/** The price of the action beside it. */
export function PointPrice({ points, note, isAwaited, hidden = false, id }: PointPriceProps) {
  return (
    <span id={id} className={classNames(styles.price, hidden && styles.hidden)}>
      {points && (
        <>
          {points} <small>点</small>
        </>
      )}
      {isAwaited && <span className={classNames(styles.note, styles.awaited)}>等待服务端报价</span>}
      {note && <span className={styles.note}>{note}</span>}
    </span>
  );
}
