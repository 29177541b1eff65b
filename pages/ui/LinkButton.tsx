import type { ReactNode } from 'react';
import styles from './LinkButton.module.css';

interface LinkButtonProps {
  onClick: () => void;
  children: ReactNode;
}

/** A button within a message, as its next step. */
export const LinkButton = ({ onClick, children }: LinkButtonProps) => (
  <button type="button" className={styles.link} onClick={onClick}>
    {children}
  </button>
);
