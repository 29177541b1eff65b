/*
 * Shows one result large in a dialog. The shape of the request selects the path: a saved file is
 * displayed as it is, while a result of the service goes through `CurrentResult`, which keeps
 * comparing it with the store and calls `onClose` when it is out of date. The owner holds the
 * request, so closing means that the owner drops it.
 */
import { useEffect } from 'react';
import type { PoseSubTask } from '../../../../contracts/pose/PoseTask';
import { useSelector } from '../../../base/useSelector';
import { Dialog } from '../../../ui/Dialog';
import { isPoseResultViewable } from '../results/poseSnapshots';
import type { PoseWorkspace } from '../store/createPoseWorkspace';
import { PoseResultImage } from './PoseResultImage';
import styles from './PoseResultsWall.module.css';

interface ResultRequest {
  mainTaskId: string;
  item: PoseSubTask;
}

/** A result of the service, or the saved file of a task that it hasn't answered for yet. */
export type PosePreviewRequest = ResultRequest | { savedPicture: string };

interface PreviewDialogProps {
  request: PosePreviewRequest;
  workspace: PoseWorkspace;
  onClose: () => void;
}

export function PoseResultPreviewDialog({ request, workspace, onClose }: PreviewDialogProps) {
  return (
    <Dialog title="换姿结果" label="生成结果预览" closeLabel="关闭生成结果预览" width={720} onClose={onClose}>
      <div className={styles.preview}>
        {'savedPicture' in request ? (
          <div className={styles.result}>
            <img src={request.savedPicture} alt="换姿结果大图" draggable={false} />
          </div>
        ) : (
          <CurrentResult {...request} workspace={workspace} onClose={onClose} />
        )}
      </div>
    </Dialog>
  );
}

/** Closes the dialog when its result is generated again or rejected, and when the page is left. */
function CurrentResult({
  workspace,
  mainTaskId,
  item,
  onClose,
}: ResultRequest & Omit<PreviewDialogProps, 'request'>) {
  // `item` is the snapshot from the moment of opening, so the sub-task is looked up afresh by id.
  // Opened at attempt 1, the dialog sees `attemptCount` 2 after a new generation and the
  // comparison fails. A task or sub-task that is gone from the store fails it as well.
  const isCurrent = useSelector(workspace, ({ active, tasks: { [mainTaskId]: task } }) => {
    const now = task?.subTasks.find(({ subTaskId }) => subTaskId === item.subTaskId);
    return Boolean(
      active && task && now && now.attemptCount === item.attemptCount && isPoseResultViewable(task, now),
    );
  });
  // Closing changes the parent's state, which React doesn't allow while this component renders,
  // hence the effect.
  useEffect(() => {
    if (!isCurrent) onClose();
  }, [isCurrent, onClose]);
  return <PoseResultImage api={workspace.api} mainTaskId={mainTaskId} item={item} alt="换姿结果大图" />;
}
