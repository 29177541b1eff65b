import { classNames } from './classNames';
import styles from './Ring.module.css';

/** The turning ring of running work. It stands beside a word that names the work. */
export function Ring({ small = false }: { small?: boolean }) {
  return <span className={classNames(styles.ring, small && styles.small)} aria-hidden />;
}
