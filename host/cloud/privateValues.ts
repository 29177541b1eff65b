import type { ApiRequestPayload } from '../../contracts/bridge/cloudChannels';
import { isSecretField, isUserTextField } from './privateFields';

/** Shorter values would match ordinary words of a reply. */
const SHORTEST_SECRET = 4;
const SHORTEST_TEXT = 6;
const MOST_VALUES = 50;

/** The secrets and user texts of a request, the longest first, for hiding them wherever its reply repeats them. */
export function privateValues({ body, headers = {} }: ApiRequestPayload): string[] {
  const values = new Set<string>();
  const collect = (value: unknown, shortest: number): void => {
    if (typeof value === 'string' && value.length >= shortest) values.add(value);
    if (typeof value !== 'object' || value === null) return;
    for (const [name, inner] of Object.entries(value)) {
      const own = isSecretField(name) ? SHORTEST_SECRET : isUserTextField(name) ? SHORTEST_TEXT : Infinity;
      collect(typeof inner === 'string' ? inner.replace(/^Bearer /, '') : inner, Math.min(shortest, own));
    }
  };
  collect(headers, Infinity);
  try {
    if (typeof body === 'string') collect(JSON.parse(body), Infinity);
  } catch {
    // Not JSON: it has no named fields.
  }
  return [...values].slice(0, MOST_VALUES).sort((a, b) => b.length - a.length);
}
