import { errorText } from '../../../contracts/errors/customerMessage';

/** What a failure says when this version of the service doesn't know the route. */
export const MISSING_ROUTE = /接口暂不可用|HTTP 405|HTTP 501/i;

/**
 * Tries the routes under which versions of the service offer the same thing. Any failure other than a missing
 * route ends the search: the route exists, and it refused.
 */
export async function firstAvailableRoute<Reply>(
  routes: readonly (() => Promise<Reply>)[],
  missingRoute = MISSING_ROUTE,
): Promise<Reply> {
  let lastFailure: unknown;
  for (const route of routes) {
    try {
      return await route();
    } catch (error) {
      if (!missingRoute.test(errorText(error))) throw error;
      lastFailure = error;
    }
  }
  throw lastFailure;
}
