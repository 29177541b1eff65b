import { useEffect, useMemo, useState } from 'react';
import { useShown } from '../../base/shown';
import { surroundings } from '../../base/surroundings';
import type { AskedPicture } from '../../forms/batch/PictureBatch';
import type { GenerationTask } from '../../tasks/records/GenerationTask';
import { isOfPage } from '../../tasks/records/generationTaskStore';
import { retainTasks } from '../../tasks/records/taskRetention';
import type { BatchForm } from './BatchForm';
import { batchTaskLabel } from './BatchKind';
import { batchCompletionNotice, markBatchCompletionAcked } from './batchCompletion';
import { batchGroups } from './batchGroups';
import type { KeyedLine } from './batchLineRequest';
import { batchRowOfTask, orderedRows, previewRows } from './batchRows';

interface BatchTableInput {
  form: BatchForm;
  /** Of the form, each with what became of it. */
  lines: readonly AskedPicture<KeyedLine>[];
  /** Of the page. */
  tasks: readonly GenerationTask[];
  templateCount: number;
}

/** The rows of the form's lines, or of the run that was started last; and the completion notices of all runs. */
export function useBatchTable({ form, lines, tasks, templateCount }: BatchTableInput) {
  const { businessMode, kind, files } = form;
  const label = batchTaskLabel(kind, businessMode);
  const groups = useMemo(() => batchGroups(tasks, label), [tasks, label]);
  // An older run that still changes would otherwise push this one's finished lines out of the task list.
  useEffect(
    () => retainTasks((all) => batchGroups(all.filter(isOfPage('batch', businessMode)), label)[0] ?? []),
    [businessMode, label],
  );
  const rows = useMemo(() => {
    const [newest] = groups;
    if (files.length === 0 && newest) return newest.map((task) => batchRowOfTask(task));
    const isOrdered = lines.some(({ task }) => task);
    return isOrdered ? orderedRows(form, lines) : previewRows(form, templateCount);
  }, [form, files, lines, groups, templateCount]);

  const [openedAt] = useState(() => surroundings.now());
  /** Closes the notice also when storage is too full for its acknowledgement. */
  const [closedKeys, setClosedKeys] = useState<readonly string[]>([]);
  const [openKey, setOpenKey] = useState('');
  // Of the runs that ended before the page was opened, only the last one is news.
  const isNews = (group: readonly GenerationTask[], place: number) =>
    place === 0 || group.some(({ updatedAt = '' }) => Date.parse(updatedAt) >= openedAt);
  const notices = useShown()
    ? groups.filter(isNews).flatMap((group) => batchCompletionNotice(group) ?? [])
    : [];
  const left = notices.filter(({ key }) => !closedKeys.includes(key));
  // The end of another run doesn't replace an open notice.
  const notice = left.find(({ key }) => key === openKey) ?? left[0];
  if (notice && notice.key !== openKey) setOpenKey(notice.key);
  return {
    rows,
    notice,
    closeNotice() {
      if (!notice) return;
      markBatchCompletionAcked(notice.key);
      setClosedKeys([...closedKeys, notice.key]);
    },
  };
}
