import { createStore } from 'zustand/vanilla';
import { nowText } from '../../../contracts/values/stamps';
import type { Message, Tone } from '../../ui/Tone';

export interface LogLine {
  readonly id: number;
  readonly time: string;
  readonly message: Message;
  /** Whether it is still true; without it, it always is. */
  holds?(): boolean;
}

/** The log of the last run, which goes on while its page is hidden. */
export class PackageProgress {
  private readonly store = createStore<{ readonly log: readonly LogLine[] }>(() => ({ log: [] }));

  getState = this.store.getState;
  subscribe = this.store.subscribe;

  /** A new run. What is still open of earlier ones stays. */
  begin = (): void =>
    this.store.setState(({ log }) => ({
      log: log.filter(({ message, holds }) => message.tone !== 'success' && holds?.()),
    }));

  /** For what becomes of the orders, which screen readers hear of on every page. */
  log = (text: string, tone: Tone, holds?: () => boolean): void =>
    this.store.setState(({ log }) => {
      const message: Message = { text, tone, isAnnounced: true };
      return { log: [{ id: (log[0]?.id ?? 0) + 1, time: nowText(), message, holds }, ...log] };
    });
}
