import { type GenerationTask, isSplitSummary, isUnfinished, isUnsaved } from '../records/GenerationTask';
import { loadGenerationTasks } from '../records/generationTaskStore';
import { isAt, isReconnecting } from '../records/requestStage';
import { type TaskTexts, TaskUnderway } from '../records/TaskUnderway';
import { isQuiet, neverSentTexts } from './needsLegacyRecovery';

const CLONE_TEXTS = {
  submitted: (share: string) => `已提交 ${share} 个复刻任务`,
  ended: (share: string) => `已处理 ${share} 张`,
  saved: (count: number) => `已自动保存 ${count} 张图片`,
  unsaved: (reason?: string) => reason,
};

const SKU_TEXTS: typeof CLONE_TEXTS = {
  submitted: (share) => `已提交 ${share} 个 SKU 任务`,
  ended: (share) => `已完成 ${share} 个 SKU 任务`,
  saved: (count) => `已生成并保存 ${count} 张 SKU 图片`,
  unsaved: () => '部分 SKU 图片保存失败',
};

/** The status of a summary record, derived from its children. */
function splitTaskWords(children: readonly GenerationTask[], count: number): TaskTexts {
  const texts = children[0]?.page === 'sku_image' ? SKU_TEXTS : CLONE_TEXTS;
  const made = children.filter((task) => isAt(task, 'saved', 'unsaved'));
  // A child that only a person can settle is not waited for.
  const failed = children.filter((task) => isAt(task, 'failed', 'cancelled', 'missing', 'review'));
  const ended = made.length + failed.length;
  const open = children.length - ended;
  if (open > 0) {
    const progress = Math.min(95, 55 + Math.round((ended / count) * 35));
    const isWaiting = children.some(isReconnecting);
    const submitted = children.filter(({ taskId }) => taskId).length;
    const step = ended > 0 ? texts.ended(`${ended}/${count}`) : texts.submitted(`${submitted}/${count}`);
    if (!isWaiting) return { status: '生成中', progress, message: step };
    const result = `已生成 ${made.length}/${count} 张，其他任务正在处理`;
    const message = made.length > 0 ? result : `${open} 个任务正在恢复连接`;
    return { status: '等待恢复', progress, message };
  }
  if (made.length === 0) {
    const [first] = failed;
    const place = Number(first?.details?.sourceIndex ?? 0) + 1;
    const message = `图片 ${place}：${first?.message || '生成失败，请稍后重试'}`;
    return { status: '提交失败', progress: 100, message };
  }
  const unsaved = made.find(isUnsaved);
  if (made.length === count && !unsaved) {
    return { status: '已完成', progress: 100, message: texts.saved(count) };
  }
  const message =
    made.length < count ? `部分失败：已生成 ${made.length}/${count} 张` : texts.unsaved(unsaved?.message);
  return { status: '部分失败', progress: 100, message };
}

/**
 * Updates every summary record (`details.taskRole` "split_summary") from its children. One click can send several
 * requests, each with its own record (`details.parentRequestId`, `sourceIndex`); the summary sends nothing. A
 * summary without children was interrupted or ran out of storage, and ends as never sent.
 */
export function refreshSplitTasks(leftBehind: ReadonlySet<string> = new Set()): void {
  const tasks = loadGenerationTasks();
  const placeOf = ({ details }: GenerationTask) => Number(details?.sourceIndex ?? 0);
  for (const summary of tasks.filter(isSplitSummary)) {
    const children = tasks
      .filter(({ details }) => details?.parentRequestId === summary.id && !details.replaySourceTaskId)
      .sort((a, b) => placeOf(a) - placeOf(b));
    const count = Math.max(children.length, Number(summary.outputCount) || 0);
    const hasEnded = !isUnfinished(summary);
    // The list's limits have dropped some of its finished requests since.
    if (hasEnded && children.length < count) continue;
    if (children.length > 0) new TaskUnderway(summary).note(splitTaskWords(children, count));
    else if (!hasEnded && (leftBehind.has(summary.id) || isQuiet(summary))) {
      new TaskUnderway(summary).note(neverSentTexts);
    }
  }
}
