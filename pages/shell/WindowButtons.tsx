import { Minus, Square, X } from 'lucide-react';
import styles from './WindowButtons.module.css';

/** Whether the page must draw them: where the system does, they would be doubles. */
export const drawsWindowButtons = () => !orvanta.macNativeControls && !orvanta.systemFrame;

export function WindowButtons() {
  if (!drawsWindowButtons()) return null;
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
