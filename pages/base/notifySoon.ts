import { pageWide, surroundings } from './surroundings';

const PAUSE_MS = 300;

const waiting = pageWide(() => new Set<() => void>());

function notifyAll(): void {
  const listeners = [...waiting()];
  waiting().clear();
  for (const listener of listeners) listener();
}

/**
 * Calls the listener once within a moment, however often it is passed meanwhile. A large batch changes many times a
 * second; its views then render on a timer, and all in the same pass.
 */
export function notifySoon(listener: () => void): void {
  if (waiting().size === 0) surroundings.after(PAUSE_MS, notifyAll);
  waiting().add(listener);
}

export const isNotifiedSoon = (listener: () => void): boolean => waiting().has(listener);

export const forgetListener = (listener: () => void): void => void waiting().delete(listener);
