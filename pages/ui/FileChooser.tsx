import type { Ref } from 'react';
import { selectedFiles } from './acceptedImageFiles';

interface FileChooserProps {
  /** Call its `click()` to open the system's dialog. */
  ref: Ref<HTMLInputElement>;
  label?: string;
  accept: string;
  multiple?: boolean;
  /** Chooses a whole folder; each file then has its `webkitRelativePath`. */
  folder?: boolean;
  onFiles: (files: File[]) => void;
}

/** A hidden file input. */
export function FileChooser({
  ref,
  label,
  accept,
  multiple = false,
  folder = false,
  onFiles,
}: FileChooserProps) {
  return (
    <input
      ref={ref}
      type="file"
      hidden
      aria-label={label}
      accept={accept}
      multiple={multiple}
      {...(folder && { webkitdirectory: '' })}
      onChange={(event) => {
        const files = selectedFiles(event.currentTarget.files);
        // Otherwise, choosing the same file again would not fire the event.
        event.currentTarget.value = '';
        if (files.length > 0 || folder) onFiles(files);
      }}
    />
  );
}
