import type { GenerationTask } from './GenerationTask';
import { asksFor } from './requestKey';
import { stageOf } from './requestStage';

/**
 * The request that an order of these pictures must wait for: the service may have charged it, and hasn't named its task
 * yet. For pages with one picture a press, where a second press while the first picture is generated asks for
 * another one. A regeneration counts from its click.
 */
export const unansweredFor = (
  keys: readonly string[],
  tasks: readonly GenerationTask[],
): GenerationTask | undefined =>
  tasks.find((task) => {
    const stage = stageOf(task);
    const isRegenerated = stage === 'preparing' && Boolean(task.details?.replaySourceTaskId);
    return (stage === 'unanswered' || isRegenerated) && keys.some((key) => asksFor(task, key));
  });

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
