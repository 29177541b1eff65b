import type { BusinessMode } from '../../../contracts/values/businessMode';
import type { PageKey } from '../../../contracts/values/pages';
import { pageHistory } from '../records/generationTaskStore';
import { pictureStates } from '../records/pictureState';
import { watchUntil } from '../records/watchUntil';
import type { GenerationV2Workflow } from './GenerationV2Workflow';

/**
 * Sends an order, on either route. Once it has stored a request, those that were never sent for the pictures in whose place
 * it comes are cancelled. Otherwise the empty form would go on with them after a restart, and pay for both.
 */
export async function whileReplacing<Result>(
  [page, businessMode]: readonly [PageKey, BusinessMode],
  { asked, replaced }: Readonly<Record<'asked' | 'replaced', readonly string[]>>,
  { cancelReplaced }: Pick<GenerationV2Workflow, 'cancelReplaced'>,
  order: () => Promise<Result>,
  /** All that the page knows of its requests. */
  history = () => pageHistory(page, businessMode),
): Promise<Result> {
  if (replaced.length === 0) return order();
  const isStored = () => pictureStates(asked, history()).some(({ repeating }) => repeating === 'wait');
  const stop = watchUntil(isStored, () => void cancelReplaced(replaced));
  return order().finally(stop);
}
