import styles from './PointPrice.module.css';

/** What the button beside it will cost. */
export function PointPrice({ points }: { points: string }) {
  return (
    <span className={styles.price}>
      {points}
      <small>点</small>
    </span>
  );
}
