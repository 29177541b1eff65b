import { Upload } from 'lucide-react';
import type { ReactNode } from 'react';
import styles from './UploadLabel.module.css';

/** The first line of an upload area. */
export const UploadLabel = ({ children }: { children: ReactNode }) => (
  <span className={styles.label}>
    <Upload aria-hidden />
    {children}
  </span>
);
