import { Paperclip } from 'lucide-react';
import { useRef } from 'react';
import { Button } from '../../ui/Button';
import { FileChooser } from '../../ui/FileChooser';
import styles from './TicketForms.module.css';

/** A new choice replaces the previous one. */
export function AttachmentChooser({
  files,
  onChange,
}: {
  files: readonly File[];
  onChange: (files: File[]) => void;
}) {
  const chooser = useRef<HTMLInputElement>(null);
  return (
    <div className={styles.attachments}>
      <Button icon={Paperclip} onClick={() => chooser.current?.click()}>
        选择文件
      </Button>
      {files.length > 0 && (
        <>
          <p>已选择 {files.length} 个附件</p>
          <Button look="quiet" size="small" danger onClick={() => onChange([])}>
            删除
          </Button>
        </>
      )}
      <FileChooser ref={chooser} accept="image/*,.pdf,.txt,.log,.zip" multiple onFiles={onChange} />
    </div>
  );
}
