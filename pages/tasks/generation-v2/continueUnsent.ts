import { isUnsent } from './PendingImageRequest';
import type { GenerationRunner } from './useGenerationV2Workflow';

/** Prices and sends what earlier presses have prepared, whatever is in the form. */
export function continueUnsent({ beginQuote, pending }: Pick<GenerationRunner, 'beginQuote' | 'pending'>) {
  const asked = pending.filter(isUnsent).map(({ details }) => details?.pictureKey ?? '');
  return beginQuote(async () => [], { asked });
}
