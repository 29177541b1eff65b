import { type BusinessMode, clientBusinessMode } from '../../../contracts/values/businessMode';
import { contentFieldText, recordText } from '../../../contracts/values/fieldText';
import {
  formatExactPoints,
  formatVideoEstimatedPoints,
  hasPointValue,
  isZeroPointValue,
} from '../../../contracts/values/points';
import { asPlainObject, type PlainRecord, record } from '../../../contracts/values/records';
import { workPage } from '../../../contracts/values/workNames';
import { cardState, MADE_AGAIN } from '../../tasks/cards/cardState';
import type { GenerationTask } from '../../tasks/records/GenerationTask';
import { taskKindLabel } from '../../tasks/records/recordLabels';
import { isAt } from '../../tasks/records/requestStage';
import { publicTaskCode } from '../../tasks/records/taskDisplay';
import { isMadeAgain, isOrderedAgain } from '../../tasks/replay/canReplayTask';
import type { Tone } from '../../ui/Tone';

export interface RecentTask {
  key: string;
  name: string;
  isVideo: boolean;
  /** Empty without a picture to show. */
  image: string;
  workspace: string;
  businessMode: BusinessMode;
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

/** Lists of earlier versions hold statuses of any kind. */
const asTask = (stored: PlainRecord): GenerationTask =>
  ({ ...stored, status: contentFieldText(stored.status) }) as unknown as GenerationTask;

const isRunning = (task: GenerationTask): boolean =>
  isAt(task, 'preparing', 'unanswered', 'running', 'saving');
const hasFailed = (task: GenerationTask): boolean => isAt(task, 'failed', 'unsaved');

export function taskCounts(stored: readonly PlainRecord[]): { running: number; failed: number } {
  const tasks = stored.map(asTask);
  return {
    running: tasks.filter(isRunning).length,
    // One whose picture is being made again, or has been, doesn't need the user.
    failed: tasks.filter(
      (task) => hasFailed(task) && !isOrderedAgain(task, tasks) && !isMadeAgain(task, tasks),
    ).length,
  };
}

function isVideoTask({ page, workspace }: PlainRecord): boolean {
  const work = workPage([page, workspace].map(contentFieldText));
  return work === 'video' || work === 'videoBatch';
}

function taskPointsText(task: PlainRecord): string {
  const { chargedPoints, estimatedPoints } = task;
  if (hasPointValue(chargedPoints)) {
    return hasFailed(asTask(task)) && isZeroPointValue(chargedPoints)
      ? '未扣点'
      : `${formatExactPoints(chargedPoints)} 点`;
  }
  if (!hasPointValue(estimatedPoints)) return '-';
  const format = isVideoTask(task) ? formatVideoEstimatedPoints : formatExactPoints;
  return `${format(estimatedPoints)} 点`;
}

export function recentTask(task: PlainRecord, position: number, tasks: readonly PlainRecord[]): RecentTask {
  const taskId = recordText(task, ['taskId']);
  const isRepeated = isMadeAgain(asTask(task), tasks.map(asTask));
  const { word, tone } = isRepeated ? MADE_AGAIN : cardState(asTask(task));
  const isVideo = isVideoTask(task);
  const [image] = !isVideo && Array.isArray(task.resultImages) ? task.resultImages : [];
  return {
    key: recordText(task, ['id', 'taskId'], String(position)),
    name: recordText(task, ['taskName', 'title'], publicTaskCode(taskId) || '生成任务'),
    isVideo,
    image: typeof image === 'string' ? image : '',
    workspace: taskKindLabel(asTask(task)),
    businessMode: clientBusinessMode(task.businessMode),
    status: word,
    tone,
    points: taskPointsText(task),
  };
}
