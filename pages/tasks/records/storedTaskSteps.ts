import type { GenerationTask } from './GenerationTask';
import { pendingStep, type RuntimeStep, stepTime } from './RuntimeStep';
import { isAt } from './requestStage';
import { publicTaskCode } from './taskDisplay';

export const DEFAULT_STEP_LABELS = ['读取素材', '上传素材', '提交任务', '等待服务端返回', '本地处理结果'];

const STEP_LABELS: { readonly [page: string]: readonly string[] } = {
  white: ['读取商品图', '上传商品图', '提交白底图任务', '等待服务端返回', '本地处理结果'],
  batch: ['读取素材', '上传素材', '创建线路任务', '等待服务端返回'],
  buyer_show: ['读取素材', '上传素材', '创建买家秀任务', '等待服务端返回', '本地处理结果'],
  multi_image: ['读取素材', '上传素材', '提交任务', '等待服务端返回', '读取生成结果'],
};

function taskProgress(task: GenerationTask): number {
  const percent = Math.round(Number(task.progress));
  return Number.isFinite(percent) ? Math.min(100, Math.max(0, percent)) : 0;
}

/** The default text of each step. */
function defaultDetail(task: GenerationTask, index: number): string | undefined {
  const uploaded = task.details?.上传图片;
  if (index === 0) return uploaded ? `已读取 ${uploaded}` : '已读取素材';
  if (index === 1) return uploaded ? `已上传 ${uploaded}` : '素材已处理';
  if (index === 2) return publicTaskCode(task.taskId) || '已提交';
  return task.message || task.status;
}

type Position = [index: number, status: RuntimeStep['status'], detail?: string];

/** The step that the record has reached. Each line counts only when none above it does. */
function reachedStep(task: GenerationTask): Position | null {
  const { status, message, taskId } = task;
  const progress = taskProgress(task);
  if (isAt(task, 'failed', 'cancelled', 'unsaved')) {
    const place = progress < 35 ? 1 : progress < 50 ? 2 : progress < 95 ? 3 : 4;
    return [place, 'failed', message || '任务失败'];
  }
  if (isAt(task, 'saved')) return [4, 'done', message || '已完成'];
  if (isAt(task, 'saving') || task.resultImages?.length) {
    return [4, 'active', message || '正在保存本地结果'];
  }
  if (progress >= 55) return [3, 'active', message || '正在等待服务端返回'];
  if (taskId || progress >= 40) return [2, 'active'];
  if (progress >= 20) return [1, 'active'];
  return progress > 0 || status ? [0, 'active'] : null;
}

/** The step log as the record stands now. Steps keep the times and words that they already have. */
export function runtimeLogsForStoredTask(task: GenerationTask): RuntimeStep[] {
  const labels = STEP_LABELS[task.page ?? ''] ?? DEFAULT_STEP_LABELS;
  const steps = labels.map(
    (label) => task.runtimeLogs?.find((step) => step.label === label) ?? pendingStep(label),
  );
  const reached = reachedStep(task);
  if (!reached) return steps;
  const [place, status, detail] = reached;
  const current = Math.min(place, steps.length - 1);
  return steps.map((step, index) => {
    if (index > current || (index < current && (step.status === 'done' || step.status === 'failed')))
      return step;
    const time = stepTime(step, index === 0 ? task.createdAt : task.updatedAt);
    return index === current
      ? { ...step, status, time, detail: detail ?? defaultDetail(task, index) }
      : { ...step, status: 'done', time, detail: step.detail || defaultDetail(task, index) };
  });
}
