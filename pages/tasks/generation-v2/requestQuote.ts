import { pointsValueText } from '../../../contracts/values/points';
import type { ApiClient } from '../../api/ApiClient';
import { withTimeout } from '../../base/withTimeout';

const QUOTE_LIMIT_MS = 60_000;

/**
 * What a request to the newer model costs now. The service remembers at what price it was last asked for, and refuses
 * the request when that has changed since.
 */
export async function requestQuote(
  api: Pick<ApiClient, 'quoteGenerationV2'>,
  request: unknown,
): Promise<string> {
  const price = await withTimeout(QUOTE_LIMIT_MS, api.quoteGenerationV2(request));
  return pointsValueText(price.estimated_points);
}
