import { useEffect, useMemo, useState } from 'react';
import { useShown } from '../../base/shown';
import { batchStorageGroupId, retainTasks } from '../../tasks/records/taskRetention';
import { useTasks } from '../../tasks/records/useTasks';
import type { BatchForm } from './BatchForm';
import { batchTaskLabel } from './BatchKind';
import { batchCompletionNotice, markBatchCompletionAcked } from './batchCompletion';
import { batchGroupTasks, storedBatchTasksFromLatestGroup } from './batchGroups';
import { batchRowsFromTasks, previewRows } from './batchRows';
import type { BatchLine } from './planBatchLines';

/** The run that this page started last. */
export interface CurrentRun {
  groupId: string;
  lines?: readonly BatchLine[];
  /** The materials or the model have changed since: the table previews the next run. */
  isOutdated?: boolean;
}

/** The rows and the completion notice: of the current run while files are chosen, else of the newest stored group. */
export function useBatchTable(form: BatchForm, run: CurrentRun | undefined, templateCount: number) {
  const { businessMode, kind, files } = form;
  const groupId = run?.groupId ?? '';
  const hasFiles = files.length > 0;
  const tasks = useTasks((all) =>
    hasFiles
      ? batchGroupTasks(all, groupId)
      : storedBatchTasksFromLatestGroup(all, businessMode, batchTaskLabel(kind, businessMode)),
  );
  // An older run that still changes would otherwise push this one's finished lines out of the task list.
  useEffect(() => retainTasks((all) => batchGroupTasks(all, groupId)), [groupId]);

  const lines = batchStorageGroupId(tasks[0]?.id ?? '') === groupId ? run?.lines : undefined;
  const rows = useMemo(() => batchRowsFromTasks(tasks, lines), [tasks, lines]);
  const isPreview = rows.length === 0 || (hasFiles && run?.isOutdated);

  /** Closes the notice also when storage is too full for its acknowledgement. */
  const [closedKey, setClosedKey] = useState('');
  const notice = useShown() ? batchCompletionNotice(rows) : undefined;
  return {
    rows: isPreview ? previewRows(form, templateCount) : rows,
    noticeText: notice && notice.key !== closedKey ? notice.text : '',
    closeNotice() {
      if (!notice) return;
      markBatchCompletionAcked(notice.key);
      setClosedKey(notice.key);
    },
  };
}
