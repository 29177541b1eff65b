import { createStore } from 'zustand/vanilla';
import type { Message } from '../../contracts/errors/Message';
import { pageWide } from './surroundings';

interface Announcement {
  id: number;
  text: string;
}

const KEPT = 5;

/** The last texts, newest last. The workbench shows them to screen readers only, whichever page is open. */
export const announcements = pageWide(() => createStore<readonly Announcement[]>(() => []));

/** Tells users of a screen reader how an order stands. Pages call it from their stores, so also while hidden. */
export function announce(text: string): void {
  announcements().setState((earlier) => {
    const id = (earlier.at(-1)?.id ?? 0) + 1;
    return [...earlier, { id, text }].slice(-KEPT);
  }, true);
}

/** For a message that the page also shows. */
export function announced(label: string, message: Message): Message {
  announce(`${label}：${message.text}`);
  return { ...message, isAnnounced: true };
}
