import { isUnsent, type PendingImageRequest } from '../tasks/generation-v2/PendingImageRequest';
import type { GenerationRunner } from '../tasks/generation-v2/useGenerationV2Workflow';

/** Gives the order, and first cancels what earlier presses have prepared in its place. */
export function orderInstead<Outcome>(
  { pending, cancelPending }: Pick<GenerationRunner, 'pending' | 'cancelPending'>,
  isReplaced: (request: PendingImageRequest) => boolean,
  order: () => Promise<Outcome>,
): Promise<Outcome> {
  const replaced = pending.filter((request) => isUnsent(request) && isReplaced(request));
  return replaced.length > 0 ? cancelPending(replaced.map(({ id }) => id)).then(order) : order();
}
