import styles from './PointPrice.module.css';

/** The price of the action beside it. */
export function PointPrice({ points }: { points: string }) {
  return (
    <span className={styles.price}>
      {points}
      <small>点</small>
    </span>
  );
}
