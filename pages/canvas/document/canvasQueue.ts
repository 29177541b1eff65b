import { createLimiter } from '../../../contracts/values/createLimiter';
import { currentAccountScope } from '../../base/accountScope';
import { pageWide } from '../../base/surroundings';

const queues = pageWide(() => new Map<string, ReturnType<typeof createLimiter>>());

/** One queue for each canvas and sign-in. It outlives the editor, so a later read sees the edits made before it. */
export function canvasQueue(canvasId: string, scope = currentAccountScope()) {
  const key = `${scope.generation}:${canvasId}`;
  const queue = queues().get(key) ?? createLimiter(1);
  queues().set(key, queue);
  return queue;
}
