import { useState } from 'react';
import { failureMessage } from '../../../../contracts/errors/failureMessage';
import { Button } from '../../../ui/Button';
import { Dialog } from '../../../ui/Dialog';
import { FolderPath } from '../../../ui/FolderPath';
import { StatusLine } from '../../../ui/StatusLine';
import { noMessage } from '../../../ui/Tone';
import styles from './BatchPage.module.css';

interface BatchCompletionDialogProps {
  message: string;
  outputDir: string;
  onClose: () => void;
}

export function BatchCompletionDialog({ message, outputDir, onClose }: BatchCompletionDialogProps) {
  const [failure, setFailure] = useState(noMessage);
  return (
    <Dialog
      title="批量任务完成"
      description={message}
      closeLabel="关闭完成提示"
      onClose={onClose}
      // It can open under an impatient click, which would close it unseen.
      buttonsOnly
      footer={
        <Button look="strong" wide onClick={onClose}>
          知道了
        </Button>
      }
    >
      <div className={styles.fields}>
        <span className={styles.note}>保存路径</span>
        <FolderPath
          path={outputDir}
          placeholder="已按任务设置保存"
          onOpen={() => orvanta.openPath(outputDir).catch((error) => setFailure(failureMessage(error)))}
        />
        <StatusLine message={failure} />
        <p className={styles.note}>结果也在“历史记录”中，可以查看和重新保存。</p>
      </div>
    </Dialog>
  );
}
