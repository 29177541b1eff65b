import styles from './Badge.module.css';

/** A count on a button, whose own name or description says it in words. Nothing at 0, "9+" above 9. */
export function Badge({ count }: { count: number }) {
  return count > 0 ? <span className={styles.badge} data-count={count > 9 ? '9+' : count} /> : null;
}
