import { useEffect } from 'react';
import type { PoseSubTask } from '../../../../contracts/pose/PoseTask';
import { useSelector } from '../../../base/useSelector';
import { Dialog } from '../../../ui/Dialog';
import { isPoseResultViewable } from '../results/poseSnapshots';
import type { PoseWorkspace } from '../store/createPoseWorkspace';
import { PoseResultImage } from './PoseResultImage';
import styles from './PoseResultsWall.module.css';

export interface PosePreviewRequest {
  mainTaskId: string;
  item: PoseSubTask;
}

interface PreviewDialogProps extends PosePreviewRequest {
  workspace: PoseWorkspace;
  onClose: () => void;
}

/** Closes by itself when its result is generated again or rejected, and when the page is left. */
export function PoseResultPreviewDialog({ workspace, mainTaskId, item, onClose }: PreviewDialogProps) {
  const isCurrent = useSelector(workspace, ({ active, tasks: { [mainTaskId]: task } }) => {
    const now = task?.subTasks.find(({ subTaskId }) => subTaskId === item.subTaskId);
    return Boolean(
      active && task && now && now.attemptCount === item.attemptCount && isPoseResultViewable(task, now),
    );
  });
  useEffect(() => {
    if (!isCurrent) onClose();
  }, [isCurrent, onClose]);
  return (
    <Dialog title="换姿结果" label="生成结果预览" closeLabel="关闭生成结果预览" width={720} onClose={onClose}>
      <div className={styles.preview}>
        <PoseResultImage api={workspace.api} mainTaskId={mainTaskId} item={item} alt="换姿结果大图" />
      </div>
    </Dialog>
  );
}
