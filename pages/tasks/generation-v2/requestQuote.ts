import { pointsValueText } from '../../../contracts/values/points';
import type { ApiClient } from '../../api/ApiClient';
import { withTimeout } from '../../base/withTimeout';

const QUOTE_LIMIT_MS = 60_000;

/**
 * The current price of a v2 request. The service remembers the last quote and refuses the request when the price
 * has changed since.
 */
export async function requestQuote(
  api: Pick<ApiClient, 'quoteGenerationV2'>,
  request: unknown,
): Promise<string> {
  const price = await withTimeout(QUOTE_LIMIT_MS, api.quoteGenerationV2(request));
  return pointsValueText(price.estimated_points);
}
