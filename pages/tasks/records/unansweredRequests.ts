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
