import { useRef, useState } from 'react';
import { withMinimumDuration } from '../../base/withMinimumDuration';

/** Runs one press of a paid button at a time, and for long enough that a double click counts once. */
export function usePaidPress() {
  const isRunning = useRef(false);
  const [isPressed, setIsPressed] = useState(false);
  async function press(action: () => Promise<unknown>): Promise<void> {
    if (isRunning.current) return;
    isRunning.current = true;
    setIsPressed(true);
    try {
      await withMinimumDuration(action());
    } finally {
      isRunning.current = false;
      setIsPressed(false);
    }
  }
  return [isPressed, press] as const;
}
