import styles from './Badge.module.css';

/** A count on a button. Nothing at 0, "9+" above 9. */
export function Badge({ count }: { count: number }) {
  return count > 0 ? <span className={styles.badge}>{count > 9 ? '9+' : count}</span> : null;
}
