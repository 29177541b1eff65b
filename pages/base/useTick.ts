import { useEffect, useReducer, useRef } from 'react';
import { useShown } from './shown';

/** Counts on while the page is shown, and when it is shown again: for what goes out of date by itself. */
export function useTick(milliseconds: number): number {
  const shown = useShown();
  const wasShown = useRef(false);
  const [ticks, tick] = useReducer((count: number) => count + 1, 0);
  useEffect(() => {
    if (!shown) return;
    if (wasShown.current) tick();
    wasShown.current = true;
    const timer = setInterval(tick, milliseconds);
    return () => clearInterval(timer);
  }, [shown, milliseconds]);
  return ticks;
}
