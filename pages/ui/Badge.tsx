import styles from './Badge.module.css';

/** A count on a button: hidden at 0, "9+" above 9. The button's name or description must say it too. */
export function Badge({ count }: { count: number }) {
  return count > 0 ? <span className={styles.badge} data-count={count > 9 ? '9+' : count} /> : null;
}
