import { useEffect } from 'react';
import { useShown } from './shown';

const RETRY_MS = 15_000;

/**
 * Loads a page's data each time that it is shown, and when `load` or `reason` changes. `load` resolves with false when
 * it failed; it is then retried while the page is shown, so that the page recovers from an outage by itself.
 */
export function useLoadWhenShown(load: () => Promise<boolean>, reason?: unknown): void {
  const shown = useShown();
  // biome-ignore lint/correctness/useExhaustiveDependencies: see `reason`
  useEffect(() => {
    if (!shown) return;
    let timer: ReturnType<typeof setTimeout> | undefined;
    let isOver = false;
    const run = async () => {
      const isLoaded = await load();
      if (!isLoaded && !isOver) timer = setTimeout(run, RETRY_MS);
    };
    void run();
    return () => {
      isOver = true;
      clearTimeout(timer);
    };
  }, [load, shown, reason]);
}
