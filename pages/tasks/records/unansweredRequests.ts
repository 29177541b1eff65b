import type { GenerationTask } from './GenerationTask';

/**
 * The service may have received and charged the request, and hasn't named its task yet. A regeneration counts from its
 * click, since no form can continue it.
 */
export const isUnanswered = ({
  taskId,
  generationSubmissionState: state,
  details,
}: GenerationTask): boolean =>
  !taskId && (state === 'unknown' || (state === 'unconfirmed' && Boolean(details?.replaySourceTaskId)));

/**
 * Whether an order asks again for something whose earlier request is unanswered: both could be charged. Its requests
 * are compared with the tasks by their `details.pictureKey`.
 */
export const repeatsUnanswered = (
  pictureKeys: readonly string[],
  tasks: readonly GenerationTask[],
): boolean =>
  tasks.some((task) => isUnanswered(task) && pictureKeys.includes(task.details?.pictureKey ?? ''));
