/** Ids from the service that may stand in a path or a request: nothing in them can change its meaning. */

export function isSafeAssetId(value: unknown): value is string {
  return typeof value === 'string' && /^[a-z0-9][a-z0-9._-]*$/i.test(value);
}

/**
 * Task ids allow more characters, but not the reserved prefixes: "_reserve_" marks a reservation without a task, and
 * "v2_" a generation-v2 task.
 */
export function isSafeTaskId(value: unknown): value is string {
  return (
    typeof value === 'string' &&
    value.length <= 120 &&
    /^[a-z0-9_][a-z0-9._:-]*$/i.test(value) &&
    !/^(_reserve_|v2_)/i.test(value)
  );
}

/** Two missing ids are not the same request. */
export function sameRequestId(a: unknown, b: unknown): boolean {
  return typeof a === 'string' && typeof b === 'string' && a.trim() !== '' && a.trim() === b.trim();
}
