import { contentFieldText, recordText } from '../../../contracts/values/fieldText';
import {
  formatExactPoints,
  formatVideoEstimatedPoints,
  hasPointValue,
  isZeroPointValue,
} from '../../../contracts/values/points';
import { asPlainObject, type PlainRecord, record } from '../../../contracts/values/records';
import { workPage } from '../../../contracts/values/workNames';
import type { GenerationTask } from '../../tasks/records/GenerationTask';
import { taskKindLabel } from '../../tasks/records/recordLabels';
import { publicTaskCode } from '../../tasks/records/taskDisplay';
import type { Tone } from '../../ui/Tone';

export interface RecentTask {
  key: string;
  name: string;
  image: string;
  workspace: string;
  status: string;
  tone: Tone;
  points: string;
}

/** The records as they were stored; what can't be read counts as none. */
export function storedTasks(text: string | null): PlainRecord[] {
  try {
    const stored: unknown = JSON.parse(text ?? '[]');
    const { tasks, items } = asPlainObject(stored);
    return ([stored, tasks, items].find(Array.isArray) ?? []).filter((task) => record(task));
  } catch {
    return [];
  }
}

const isStoppedStatusText = (status: string) => /已(?:停止|取消)等待/.test(status);
const isRunningStatusText = (status: string) =>
  /排队|上传|生成中|处理中|保存中|等待|running|pending/i.test(status) && !isStoppedStatusText(status);
const isFailedStatusText = (status: string) => /失败|超时|异常|failed|error/i.test(status);

const statusOf = (task: PlainRecord): string => contentFieldText(task.status);

/** Whether the picture of a failed task has been ordered again, by its form or from its card, without another failure. */
function isRemade(task: PlainRecord, tasks: readonly PlainRecord[]): boolean {
  const key = recordText(task.details, ['pictureKey']);
  const isAgain = ({ details, createdAt }: PlainRecord) =>
    recordText(details, ['replaySourceTaskId']) === task.id ||
    (key !== '' && recordText(details, ['pictureKey']) === key && String(createdAt) > String(task.createdAt));
  return tasks.some((other) => !isFailedStatusText(statusOf(other)) && isAgain(other));
}

export function taskCounts(tasks: readonly PlainRecord[]): { running: number; failed: number } {
  const failed = tasks.filter((task) => isFailedStatusText(statusOf(task)));
  return {
    running: tasks.filter((task) => isRunningStatusText(statusOf(task))).length,
    failed: failed.filter((task) => !isRemade(task, tasks)).length,
  };
}

function taskPointsText({ status, page, workspace, chargedPoints, estimatedPoints }: PlainRecord): string {
  if (hasPointValue(chargedPoints)) {
    return isFailedStatusText(contentFieldText(status)) && isZeroPointValue(chargedPoints)
      ? '未扣点'
      : `${formatExactPoints(chargedPoints)} 点`;
  }
  if (!hasPointValue(estimatedPoints)) return '-';
  const isVideo = workPage([page, workspace].map(contentFieldText)) === 'video';
  const format = isVideo ? formatVideoEstimatedPoints : formatExactPoints;
  return `${format(estimatedPoints)} 点`;
}

function toneOf(status: string): Tone {
  if (isFailedStatusText(status)) return 'error';
  if (isRunningStatusText(status)) return 'working';
  return status && !isStoppedStatusText(status) ? 'success' : 'neutral';
}

export function recentTask(task: PlainRecord, position: number): RecentTask {
  const taskId = recordText(task, ['taskId']);
  const status = recordText(task, ['status']);
  const [image] = Array.isArray(task.resultImages) ? task.resultImages : [];
  return {
    key: recordText(task, ['id', 'taskId'], String(position)),
    name: recordText(task, ['taskName', 'title'], publicTaskCode(taskId) || '生成任务'),
    image: typeof image === 'string' ? image : '',
    workspace: taskKindLabel(task as unknown as GenerationTask),
    status: status || '-',
    tone: toneOf(status),
    points: taskPointsText(task),
  };
}
