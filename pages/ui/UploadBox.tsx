import { useState } from 'react';
import { DropArea } from './DropArea';
import styles from './UploadBox.module.css';
import { UploadLabel } from './UploadLabel';

interface UploadBoxProps {
  label: string;
  multiple?: boolean;
  note?: string;
  onFilesSelected: (files: File[]) => void;
}

/** An upload area that shows only the names of its files; the page keeps the files and shows previews. */
export function UploadBox({
  label,
  multiple = false,
  note = '支持 JPG / PNG / WEBP',
  onFilesSelected,
}: UploadBoxProps) {
  const [names, setNames] = useState<string[]>([]);
  const choose = (files: File[]) => {
    setNames(files.map((file) => file.name));
    onFilesSelected(files);
  };
  return (
    <DropArea
      label={label}
      multiple={multiple}
      onFiles={choose}
      onClear={names.length > 0 ? () => choose([]) : undefined}
    >
      <UploadLabel>{label}</UploadLabel>
      <span>{names.length > 0 ? `已选择 ${names.length} 个文件` : note}</span>
      {names.length > 0 && <span className={styles.name}>{names[0]}</span>}
    </DropArea>
  );
}
