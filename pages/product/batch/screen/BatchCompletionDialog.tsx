import { useRef, useState } from 'react';
import { failureMessage } from '../../../../contracts/errors/failureMessage';
import type { BusinessMode } from '../../../../contracts/values/businessMode';
import { pageLabel } from '../../../../contracts/values/workNames';
import { Button } from '../../../ui/Button';
import { Dialog } from '../../../ui/Dialog';
import { FolderPath } from '../../../ui/FolderPath';
import { StatusLine } from '../../../ui/StatusLine';
import { noMessage } from '../../../ui/Tone';
import type { BatchNotice } from '../batchCompletion';
import styles from './BatchPage.module.css';

interface BatchCompletionDialogProps {
  notice: BatchNotice;
  businessMode: BusinessMode;
  onClose: () => void;
}

export function BatchCompletionDialog({ notice, businessMode, onClose }: BatchCompletionDialogProps) {
  const acknowledge = useRef<HTMLButtonElement>(null);
  return (
    <Dialog
      title={notice.title}
      description={notice.text}
      closeLabel="关闭完成提示"
      onClose={onClose}
      // It can open under an impatient click, which would close it unseen.
      buttonsOnly
      // The first control opens the folder.
      initialFocus={acknowledge}
      footer={
        <Button ref={acknowledge} look="strong" wide onClick={onClose}>
          知道了
        </Button>
      }
    >
      {notice.hasResults && (
        <WhereResultsAre outputDir={notice.outputDir} historyLabel={pageLabel('history', businessMode)} />
      )}
    </Dialog>
  );
}

function WhereResultsAre({ outputDir, historyLabel }: { outputDir: string; historyLabel: string }) {
  const [failure, setFailure] = useState(noMessage);
  return (
    <div className={styles.fields}>
      <span className={styles.note}>保存路径</span>
      <FolderPath
        path={outputDir}
        placeholder="已按任务设置保存"
        onOpen={() => orvanta.openPath(outputDir).catch((error) => setFailure(failureMessage(error)))}
      />
      <StatusLine message={failure} />
      <p className={styles.note}>结果也在“{historyLabel}”中，可以查看和重新保存。</p>
    </div>
  );
}
