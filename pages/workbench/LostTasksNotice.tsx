import { useReducer } from 'react';
import { acknowledgeLostTasks, hasLostTasks } from '../tasks/records/generationTaskStore';
import { useTasks } from '../tasks/records/useTasks';
import { ConfirmDialog } from '../ui/ConfirmDialog';

/** Covers the workbench, so that the user reads it before paying for anything again. */
export function LostTasksNotice() {
  const [isRead, markRead] = useReducer(() => true, false);
  const hasLosses = useTasks(hasLostTasks);
  if (!hasLosses || isRead) return null;
  return (
    <ConfirmDialog
      title="部分任务记录已损坏"
      description="本机的任务记录有损坏，完整的记录已恢复。丢失的任务可能已经扣点，请先到历史记录中核对服务端记录并保存结果，不要直接重新生成。"
      confirmLabel="我知道了"
      cancelLabel={null}
      onConfirm={() => {
        acknowledgeLostTasks();
        markRead();
      }}
      onCancel={() => {}}
    />
  );
}
