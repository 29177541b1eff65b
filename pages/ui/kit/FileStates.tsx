import { useState } from 'react';
import { DropArea } from '../DropArea';
import { UploadDropCard } from '../UploadDropCard';
import styles from './kit.module.css';

export function FileStates() {
  const [files, setFiles] = useState<File[]>([]);
  return (
    <section className={styles.stack}>
      <h2>文件</h2>
      <div className={styles.two}>
        <DropArea label="已达上限" disabled="最多 9 张参考图" onFiles={setFiles}>
          已达上限
        </DropArea>
        <UploadDropCard title="商品图" note="必填，单张" required files={files} onFilesSelected={setFiles} />
        <UploadDropCard
          title="参考图片"
          note="选填，可多选"
          compact
          files={files}
          onFilesSelected={setFiles}
        />
      </div>
    </section>
  );
}
