import { Minus, Square, X } from 'lucide-react';
import styles from './WindowButtons.module.css';

/** False where the system draws the window buttons. */
export const drawsWindowButtons = () => !orvanta.macNativeControls && !orvanta.systemFrame;

const buttons = [
  { label: '最小化', icon: Minus, size: 14, press: () => orvanta.minimizeWindow() },
  { label: '最大化', icon: Square, size: 12, press: () => orvanta.toggleMaximizeWindow() },
  { label: '关闭', icon: X, size: 14, press: () => orvanta.closeWindow() },
];

export function WindowButtons() {
  if (!drawsWindowButtons()) return null;
  return (
    <div className={styles.buttons}>
      {buttons.map(({ label, icon: Icon, size, press }) => (
        <button key={label} type="button" className={styles.button} aria-label={label} onClick={press}>
          <Icon size={size} strokeWidth={size === 12 ? 2 : 1.75} aria-hidden />
        </button>
      ))}
    </div>
  );
}
