import type { GenerationTask } from '../../tasks/records/GenerationTask';
import { repeatingOf } from '../../tasks/records/requestStage';

/** Its pictures are still to come, or nobody knows yet whether they will: the user is asked not to order them again. */
export const isOpenRequest = (task: GenerationTask): boolean => ['wait', 'held'].includes(repeatingOf(task));
