import { failureMessage } from '../../../contracts/errors/failureMessage';
import { isTaskDone, isTaskFailed } from '../../../contracts/errors/taskStatusWords';
import { recordText } from '../../../contracts/values/fieldText';
import type { ApiClient } from '../../api/ApiClient';
import {
  pointFromResponse,
  standardDataRecord,
  TASK_STATUS_FIELDS,
  taskStatusFromResponse,
} from '../../api/taskReply';
import type { GenerationTask } from '../records/GenerationTask';
import type { ProgressKind } from '../records/simulatedProgress';
import type { TaskUnderway } from '../records/TaskUnderway';
import { defaultTexts } from './legacyPageTexts';
import { assertTaskModelIdentity, imageTaskPollOptions, pollTaskStatus } from './pollTaskStatus';
import { resultsOfTask } from './resultsOfTask';
import { type LegacyPageOutcome, type SettleOptions, settleLegacyTask } from './settleLegacyTask';

export interface FollowOptions extends SettleOptions {
  api: Pick<ApiClient, 'queryTask'>;
  /** Videos have a longer time limit and their own texts. */
  kind?: ProgressKind;
}

/** Fields that the reply omits keep their values. */
export const pointsOf = (reply: unknown, { estimatedPoints, chargedPoints }: GenerationTask) => ({
  estimatedPoints: pointFromResponse(reply, ['estimated_points', 'estimatedPoints']) || estimatedPoints,
  chargedPoints: pointFromResponse(reply, ['charged_points', 'chargedPoints']) || chargedPoints,
});

/** Whether nothing follows this reply. A task that can be polled hasn't failed just because its message says so. */
function isLast(task: GenerationTask, reply: unknown): boolean {
  const status = task.taskId
    ? recordText(standardDataRecord(reply), TASK_STATUS_FIELDS)
    : taskStatusFromResponse(reply, '');
  return isTaskFailed(status) || resultsOfTask(task, reply).length > 0;
}

/** Polls an accepted request until it ends, then settles it. The caller holds its claim. */
export async function followTask(
  underway: TaskUnderway,
  options: FollowOptions,
  firstReply?: unknown,
): Promise<LegacyPageOutcome> {
  try {
    const reply = isLast(underway.task, firstReply) ? firstReply : await poll(underway, options);
    if (underway.isCurrent()) return await settleLegacyTask(underway, reply, options);
  } catch (error) {
    // Whatever the error, the task keeps running at the service.
    const words = { ...defaultTexts, ...options.words }.interrupted(failureMessage(error).text);
    underway.note(words);
    if (underway.isCurrent()) return { step: 'waiting', message: words.message ?? '' };
  }
  return { step: 'left', message: '' };
}

function poll(underway: TaskUnderway, { api, kind = 'image', ...options }: FollowOptions): Promise<unknown> {
  const { id, taskId = '', generationRoute } = underway.task;
  const words = { ...defaultTexts, ...options.words };
  const limits = {
    generationRoute,
    generationModel: generationRoute && assertTaskModelIdentity(underway.task),
    reviewClientRequestId: id,
    onTransientError: (_: unknown, failures: number, budget: number) =>
      underway.note(words.reconnecting(failures, budget)),
  };
  const onUpdate = (reply: unknown, polls: number) => {
    const status = taskStatusFromResponse(reply);
    // The final status is written on settling.
    if (isTaskDone(status) || isTaskFailed(status)) return;
    underway.note({ ...words.polled(reply, polls, kind), ...pointsOf(reply, underway.task) });
  };
  return pollTaskStatus(api, taskId, onUpdate, kind === 'image' ? imageTaskPollOptions(limits) : limits);
}
