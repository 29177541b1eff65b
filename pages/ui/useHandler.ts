import { useCallback, useInsertionEffect, useRef } from 'react';

/**
 * One function for good, which does what the last one given does. For handlers of parts that are drawn again only
 * when what they show has changed; call it from events, not while drawing.
 */
export function useHandler<Args extends unknown[], Result>(
  handler: (...args: Args) => Result,
): (...args: Args) => Result {
  const latest = useRef(handler);
  useInsertionEffect(() => {
    latest.current = handler;
  });
  return useCallback((...args: Args) => latest.current(...args), []);
}
