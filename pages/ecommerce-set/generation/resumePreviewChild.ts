import { followLegacyPageTask } from '../../tasks/legacy/legacyPageRequest';
import { showSet } from '../records/followSetRecords';
import { findUnfinishedPreviewChild } from '../records/setPreview';
import { parentIdOf } from '../records/setRecords';
import type { SetDesigner } from '../state/SetDesigner';
import { legacyChildTexts } from './runLegacySetGeneration';

/** Finishes a redo that an earlier version left open. One without a task id is looked up by the app-wide recovery. */
export async function resumePreviewChild(designer: SetDesigner): Promise<void> {
  const { records, submissionGuard } = designer.state;
  const child = findUnfinishedPreviewChild(
    records.filter(({ businessMode }) => businessMode === designer.businessMode),
  );
  if (!child || submissionGuard) return;
  showSet(designer, parentIdOf(child));
  if (!child.taskId) return designer.say('任务状态尚未确认，正在恢复连接', 'generating');
  designer.set({ submissionGuard: child.id });
  designer.say('正在同步任务结果', 'generating');
  await followLegacyPageTask({ api: designer.api, words: legacyChildTexts }, child);
  designer.releaseGuard(child.id);
}
