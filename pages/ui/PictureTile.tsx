import { ImageOff, type LucideIcon, X } from 'lucide-react';
import { Fragment, type ReactElement, type ReactNode } from 'react';
import { Button } from './Button';
import { classNames } from './classNames';
import { Picture } from './Picture';
import styles from './PictureTile.module.css';
import { ProgressBar } from './ProgressBar';
import { Ring } from './Ring';
import { Tooltip } from './Tooltip';

export interface TileAction {
  label: string;
  /** Tells the action from others where its label changes, so that it keeps the focus. */
  kind?: string;
  /** What its label doesn't say. */
  tooltip?: string;
  disabled?: boolean | string;
  onClick?: () => void;
  /** Puts something around the button, such as the panel that it opens. */
  around?: (button: ReactElement) => ReactNode;
}

interface PictureTileProps {
  src?: string;
  alt: string;
  icon?: LucideIcon;
  ratio?: string;
  whole?: boolean;
  selected?: boolean;
  /** Pressing the picture. */
  onOpen?: () => void;
  /** The bar on the picture; shown under the pointer and with keyboard focus. */
  actions?: readonly TileAction[];
  onDismiss?: () => void;
  /** Names the cross in the corner. */
  dismissLabel?: string;
  /** What it does, where its name doesn't say enough. */
  dismissTip?: string;
  /** Work on a picture that is not there yet: 0 to 100, or null while nobody knows. `src` covers it once loaded. */
  progress?: number | null;
  /** Work on a picture that is there, such as "保存中…". */
  busy?: string;
  /** Why there is no picture, in two to four characters, such as "生成失败". */
  failure?: string;
  /** Stands in the frame in place of a picture. */
  children?: ReactNode;
}

/** One result in a grid. */
export function PictureTile({
  src,
  alt,
  icon,
  ratio = '3 / 4',
  whole,
  selected = false,
  onOpen,
  actions = [],
  onDismiss,
  dismissLabel = '关闭',
  dismissTip,
  progress,
  busy,
  failure,
  children,
}: PictureTileProps) {
  return (
    <div className={classNames(styles.tile, selected && styles.selected)}>
      <Picture
        src={failure ? undefined : src}
        alt={alt}
        ratio={ratio}
        lazy
        icon={failure || progress !== undefined ? undefined : icon}
        whole={whole}
        className={progress !== undefined ? styles.working : undefined}
      >
        {failure && (
          <span className={styles.failure}>
            <ImageOff aria-hidden />
            {failure}
          </span>
        )}
        {progress !== undefined && !failure && (
          <>
            {progress !== null && <b className={styles.percent}>{Math.round(progress)}%</b>}
            <span className={styles.bar}>
              <ProgressBar label={alt} value={progress} />
            </span>
          </>
        )}
        {children}
      </Picture>
      {onOpen && <button type="button" className={styles.open} aria-label={`查看${alt}`} onClick={onOpen} />}
      {busy && (
        <span className={styles.busy} role="status">
          <Ring small />
          {busy}
        </span>
      )}
      {actions.length > 0 && !busy && (
        <span className={styles.actions}>
          {actions.map(({ label, kind = label, tooltip, disabled, onClick, around = (button) => button }) => (
            <Fragment key={kind}>
              {around(
                <Button
                  look="quiet"
                  size="small"
                  className={styles.action}
                  tooltip={tooltip}
                  disabled={disabled}
                  onClick={onClick}
                >
                  {label}
                </Button>,
              )}
            </Fragment>
          ))}
        </span>
      )}
      {onDismiss && (
        <Tooltip text={dismissTip}>
          <button type="button" className={styles.dismiss} aria-label={dismissLabel} onClick={onDismiss}>
            <X aria-hidden />
          </button>
        </Tooltip>
      )}
    </div>
  );
}
