import { Plus, X } from 'lucide-react';
import { type ReactNode, useRef } from 'react';
import { IMAGE_FILE_TYPES } from '../../ui/acceptedImageFiles';
import { classNames } from '../../ui/classNames';
import edge from '../../ui/edged.module.css';
import { FileChooser } from '../../ui/FileChooser';
import { FilePreviewImage } from '../../ui/FilePreviewImage';
import { onFirstClick } from '../../ui/onFirstClick';
import { Tooltip } from '../../ui/Tooltip';
import { useFileDrop } from '../../ui/useFileDrop';
import { usePastedFiles } from '../../ui/usePastedFiles';
import styles from './PhotoSlot.module.css';

interface PhotoSlotProps {
  /** Names the button that opens the chooser. */
  label: string;
  /** Names the hidden file input. */
  inputLabel?: string;
  file?: File;
  alt?: string;
  multiple?: boolean;
  disabled?: boolean;
  /** Gets whatever was chosen, dropped or pasted, pictures or not. */
  onFiles(files: File[]): void;
  /** Also takes what is pasted while nothing has the focus. For one slot of a page. */
  takesPastes?: boolean;
  remove?: { label: string; onClick(): void };
  className?: string;
  /** Shown while there is no file. */
  children?: ReactNode;
}

/** A square that shows a chosen photo, and takes another by chooser, drop or paste. */
export function PhotoSlot(props: PhotoSlotProps) {
  const { label, file, alt = '', disabled = false, onFiles, remove, children = <Plus aria-hidden /> } = props;
  const slot = useRef<HTMLDivElement>(null);
  const chooser = useRef<HTMLInputElement>(null);
  const drop = useFileDrop(onFiles, disabled);
  usePastedFiles(slot, onFiles, props.takesPastes === true && !disabled);
  return (
    <div ref={slot} className={classNames(styles.slot, props.className)} {...drop.target}>
      {/* An empty slot shows what it is for. */}
      <Tooltip text={file && label}>
        <button
          type="button"
          className={classNames(styles.open, file ? edge.edged : styles.empty, drop.over && styles.over)}
          aria-label={label}
          disabled={disabled}
          onClick={onFirstClick(() => chooser.current?.click())}
        >
          {file ? <FilePreviewImage file={file} alt={alt} /> : children}
        </button>
      </Tooltip>
      {file && remove && !disabled && (
        <button
          type="button"
          className={styles.remove}
          aria-label={remove.label}
          onClick={onFirstClick(remove.onClick)}
        >
          <X aria-hidden />
        </button>
      )}
      <FileChooser
        ref={chooser}
        label={props.inputLabel}
        accept={IMAGE_FILE_TYPES}
        multiple={props.multiple}
        onFiles={onFiles}
      />
    </div>
  );
}
