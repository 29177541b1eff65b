import type { GenerationTask } from './GenerationTask';

/** The service may have received and charged the request, and hasn't named its task yet. */
export const isUnanswered = ({ taskId, generationSubmissionState: state }: GenerationTask): boolean =>
  !taskId && state === 'unknown';

/**
 * Whether an order asks again for something whose earlier request is unanswered: both could be charged. Its requests
 * are compared with the tasks by their `details.pictureKey`.
 */
export const repeatsUnanswered = (
  pictureKeys: readonly string[],
  tasks: readonly GenerationTask[],
): boolean =>
  tasks.some((task) => isUnanswered(task) && pictureKeys.includes(task.details?.pictureKey ?? ''));
