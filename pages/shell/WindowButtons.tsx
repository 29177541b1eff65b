import { Minus, Square, X } from 'lucide-react';
import styles from './WindowButtons.module.css';

/** The buttons of a window without a frame of its own; none where the system draws them. */
export function WindowButtons() {
  if (orvanta.macNativeControls || orvanta.systemFrame) return null;
  return (
    <div className={styles.buttons}>
      <button
        type="button"
        className={styles.button}
        aria-label="最小化"
        onClick={() => orvanta.minimizeWindow()}
      >
        <Minus size={14} strokeWidth={1.75} aria-hidden />
      </button>
      <button
        type="button"
        className={styles.button}
        aria-label="最大化"
        onClick={() => orvanta.toggleMaximizeWindow()}
      >
        <Square size={12} strokeWidth={2} aria-hidden />
      </button>
      <button type="button" className={styles.button} aria-label="关闭" onClick={() => orvanta.closeWindow()}>
        <X size={14} strokeWidth={1.75} aria-hidden />
      </button>
    </div>
  );
}
