import { classNames } from './classNames';
import styles from './Ring.module.css';

/** A spinner. Decorative, since a word beside it names the running work. */
export function Ring({ small = false }: { small?: boolean }) {
  return <span className={classNames(styles.ring, small && styles.small)} aria-hidden />;
}
