import { Check, type LucideIcon, X } from 'lucide-react';
import { Fragment, type MouseEventHandler, type ReactElement, type ReactNode } from 'react';
import { Button } from './Button';
import { classNames } from './classNames';
import { onFirstClick } from './onFirstClick';
import { Picture } from './Picture';
import styles from './PictureTile.module.css';
import { ProgressBar } from './ProgressBar';
import { Ring } from './Ring';
import { Tooltip } from './Tooltip';

export interface TileAction {
  label: string;
  /** A stable key for an action whose label changes, so that its button keeps the focus. */
  kind?: string;
  /** Details that the label leaves out. */
  tooltip?: string;
  disabled?: boolean | string;
  onClick?: MouseEventHandler;
  onClickCapture?: MouseEventHandler;
  /** Wraps the button, for example in the popover that it opens. */
  around?: (button: ReactElement) => ReactNode;
}

interface PictureTileProps {
  src?: string;
  alt: string;
  icon?: LucideIcon;
  ratio?: string;
  whole?: boolean;
  selected?: boolean;
  /** Called on a click on the picture. */
  onOpen?: MouseEventHandler;
  /** Buttons on the picture, shown on hover and keyboard focus. */
  actions?: readonly TileAction[];
  onDismiss?: () => void;
  /** The accessible name of the dismiss button. */
  dismissLabel?: string;
  /** The tooltip of the dismiss button. */
  dismissTip?: string;
  /** The progress of a picture that is being generated: 0 to 100, or null if unknown. `src` covers it once loaded. */
  progress?: number | null;
  /** The state of an existing picture, such as "保存中…". */
  busy?: string;
  /** Shown in the frame in place of a picture. */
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
  children,
}: PictureTileProps) {
  return (
    <div className={classNames(styles.tile, selected && styles.selected)}>
      <Picture
        src={src}
        alt={alt}
        ratio={ratio}
        lazy
        icon={progress === undefined ? icon : undefined}
        whole={whole}
        className={progress !== undefined ? styles.working : undefined}
      >
        {progress !== undefined && (
          <>
            {progress !== null && <b className={styles.percent}>{Math.round(progress)}%</b>}
            <span className={styles.bar}>
              <ProgressBar label={alt} value={progress} />
            </span>
          </>
        )}
        {children}
      </Picture>
      {selected && (
        <span className={styles.tick}>
          <Check aria-hidden />
        </span>
      )}
      {onOpen && <button type="button" className={styles.open} aria-label={`查看${alt}`} onClick={onOpen} />}
      {busy && (
        <span className={styles.busy}>
          <Ring small />
          {busy}
        </span>
      )}
      {actions.length > 0 && (
        <span className={classNames(styles.actions, busy && styles.covered)}>
          {actions.map(({ label, kind = label, around = (button) => button, ...action }) => (
            <Fragment key={kind}>
              {around(
                <Button
                  look="quiet"
                  size="small"
                  className={styles.action}
                  aria-description={alt}
                  tooltip={action.tooltip}
                  disabled={Boolean(busy) || action.disabled}
                  onClick={action.onClick}
                  onClickCapture={action.onClickCapture}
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
          <button
            type="button"
            className={styles.dismiss}
            aria-label={dismissLabel}
            onClick={onFirstClick(onDismiss)}
          >
            <X aria-hidden />
          </button>
        </Tooltip>
      )}
    </div>
  );
}
