import type { ReactNode } from 'react';
import styles from './LinkButton.module.css';
import { onFirstClick } from './onFirstClick';

interface LinkButtonProps {
  onClick: () => void;
  children: ReactNode;
}

/** A button within a message, as its next step. */
export const LinkButton = ({ onClick, children }: LinkButtonProps) => (
  <button type="button" className={styles.link} onClick={onFirstClick(onClick)}>
    {children}
  </button>
);
