import { type ReactNode, useRef, useState } from 'react';
import { acceptedImageFiles, filesAccepted, IMAGE_FILE_TYPES } from './acceptedImageFiles';
import { classNames } from './classNames';
import styles from './DropArea.module.css';
import { FileChooser } from './FileChooser';
import { onFirstClick } from './onFirstClick';
import { StatusLine } from './StatusLine';
import { Tooltip } from './Tooltip';
import { useFileDrop } from './useFileDrop';
import { usePastedFiles } from './usePastedFiles';

interface DropAreaProps {
  /** The purpose of the files, as shown in the area. */
  label: string;
  accept?: string;
  multiple?: boolean;
  /** A text gives the reason, shown as tooltip. */
  disabled?: boolean | string;
  onFiles: (files: File[]) => void;
  /** The page has its own words for a choice in the dialog without any file of the right type. */
  refusesItself?: boolean;
  /** Also takes what is pasted while nothing has the focus, for one area of a page. With false, it takes no paste. */
  takesPastes?: boolean;
  /** Adds the button "删除". */
  onClear?: () => void;
  className?: string;
  /** A function also receives whether files are dragged over the area. */
  children: ReactNode | ((over: boolean) => ReactNode);
}

/** Accepts files from the system's dialog, a drop or the clipboard. */
export function DropArea({
  label,
  accept = IMAGE_FILE_TYPES,
  multiple = false,
  disabled = false,
  onFiles,
  refusesItself = false,
  takesPastes,
  onClear,
  className,
  children,
}: DropAreaProps) {
  const area = useRef<HTMLDivElement>(null);
  const chooser = useRef<HTMLInputElement>(null);
  const [skipped, setSkipped] = useState(0);
  const takesPhotos = accept === IMAGE_FILE_TYPES;
  const accepted = (given: File[]) =>
    takesPhotos ? acceptedImageFiles(given) : filesAccepted(given, accept);
  const take = (given: File[]) => {
    const files = accepted(given);
    if (files.length > 0) onFiles(multiple ? files : files.slice(0, 1));
    setSkipped(given.length - files.length);
  };
  const choose = (files: File[]) => {
    if (takesPhotos && !(refusesItself && accepted(files).length === 0)) return take(files);
    setSkipped(0);
    onFiles(files);
  };
  const drop = useFileDrop(take, Boolean(disabled));
  usePastedFiles(area, take, takesPastes === true && !disabled);

  return (
    <div
      ref={area}
      className={classNames(
        styles.area,
        drop.over && styles.over,
        Boolean(disabled) && styles.off,
        className,
      )}
      {...drop.target}
      {...(takesPastes === false && { onPaste: undefined })}
    >
      <Tooltip text={typeof disabled === 'string' ? disabled : ''}>
        <button
          type="button"
          className={styles.open}
          aria-disabled={Boolean(disabled) || undefined}
          // "删除" lies on it, and goes with the files.
          onClick={onFirstClick(() => !disabled && chooser.current?.click())}
        >
          {typeof children === 'function' ? children(drop.over) : children}
        </button>
      </Tooltip>
      {onClear && (
        <button
          type="button"
          className={styles.clear}
          aria-label="删除已选文件"
          aria-description={label}
          onClick={() => {
            setSkipped(0);
            onClear();
          }}
        >
          删除
        </button>
      )}
      <StatusLine
        className={styles.skipped}
        message={
          skipped > 0
            ? `已跳过 ${skipped} 个文件：${takesPhotos ? '仅支持 JPG / PNG / WEBP' : '格式不受支持'}`
            : ''
        }
        tone="warning"
      />
      {/* The dialog also offers files of other types. */}
      <FileChooser ref={chooser} accept={accept} multiple={multiple} onFiles={choose} />
    </div>
  );
}
