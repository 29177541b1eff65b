import { apiErrorStatus } from '../../../contracts/errors/ApiRequestError';

/** The path, or only its method, is unknown to this version of the service. */
const MISSING_ROUTE = [404, 405, 501];

/**
 * Tries the routes under which versions of the service offer the same thing. Any failure other than a missing
 * route ends the search: the route exists, and it refused.
 */
export async function firstAvailableRoute<Reply>(routes: readonly (() => Promise<Reply>)[]): Promise<Reply> {
  let lastFailure: unknown;
  for (const route of routes) {
    try {
      return await route();
    } catch (error) {
      if (!MISSING_ROUTE.includes(apiErrorStatus(error) ?? 0)) throw error;
      lastFailure = error;
    }
  }
  throw lastFailure;
}
