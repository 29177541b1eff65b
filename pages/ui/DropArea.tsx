import { type ClipboardEvent, type DragEvent, type ReactNode, useRef, useState } from 'react';
import { acceptedImageFiles, filesAccepted, IMAGE_FILE_TYPES, selectedFiles } from './acceptedImageFiles';
import { classNames } from './classNames';
import styles from './DropArea.module.css';
import { Tooltip } from './Tooltip';

interface DropAreaProps {
  /** What the files are for, as the area itself says it. */
  label: string;
  accept?: string;
  multiple?: boolean;
  /** A text says why, and is shown as tooltip. */
  disabled?: boolean | string;
  onFiles: (files: File[]) => void;
  /** With it, the corner holds "删除". */
  onClear?: () => void;
  className?: string;
  /** What the area shows; the second form also knows that files hang over it. */
  children: ReactNode | ((over: boolean) => ReactNode);
}

/** Takes files by chooser, drop or paste. */
export function DropArea({
  label,
  accept = IMAGE_FILE_TYPES,
  multiple = false,
  disabled = false,
  onFiles,
  onClear,
  className,
  children,
}: DropAreaProps) {
  const chooser = useRef<HTMLInputElement>(null);
  const [over, setOver] = useState(false);

  const take = (list: FileList | null) => {
    const files = accept === IMAGE_FILE_TYPES ? acceptedImageFiles(list) : filesAccepted(list, accept);
    if (files.length > 0 && !disabled) onFiles(multiple ? files : files.slice(0, 1));
  };
  const hover = (event: DragEvent) => {
    if (!event.dataTransfer.types.includes('Files')) return;
    event.preventDefault();
    event.dataTransfer.dropEffect = disabled ? 'none' : 'copy';
    setOver(!disabled);
  };
  const paste = (event: ClipboardEvent) => {
    if (event.clipboardData.files.length === 0) return;
    event.preventDefault();
    take(event.clipboardData.files);
  };

  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the button inside does the same by keyboard
    <div
      className={classNames(styles.area, over && styles.over, Boolean(disabled) && styles.off, className)}
      onDragEnter={hover}
      onDragOver={hover}
      onDragLeave={(event) => {
        if (!event.currentTarget.contains(event.relatedTarget as Node | null)) setOver(false);
      }}
      onDrop={(event) => {
        event.preventDefault();
        setOver(false);
        take(event.dataTransfer.files);
      }}
      onPaste={paste}
    >
      <Tooltip text={typeof disabled === 'string' ? disabled : ''}>
        <button
          type="button"
          className={styles.open}
          aria-disabled={Boolean(disabled) || undefined}
          onClick={() => !disabled && chooser.current?.click()}
        >
          {typeof children === 'function' ? children(over) : children}
        </button>
      </Tooltip>
      {onClear && (
        <button type="button" className={styles.clear} aria-label={`删除${label}`} onClick={onClear}>
          删除
        </button>
      )}
      <input
        ref={chooser}
        type="file"
        hidden
        accept={accept}
        multiple={multiple}
        onChange={(event) => {
          const files = selectedFiles(event.currentTarget.files);
          // Emptied, so that the same file can be chosen again.
          event.currentTarget.value = '';
          if (files.length > 0) onFiles(files);
        }}
      />
    </div>
  );
}
