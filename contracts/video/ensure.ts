import { isNonBlankText } from '../values/fieldText';

/** Request builders stop at the first problem, with a bare code that the page puts into words. */
export function ensure(condition: unknown, code: string): asserts condition {
  if (!condition) throw new Error(code);
}

export function ensureRequestId(value: unknown): string {
  ensure(isNonBlankText(value), 'client_request_id_required');
  return value.trim();
}
