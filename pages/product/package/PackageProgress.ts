import { createStore } from 'zustand/vanilla';
import { failureMessage } from '../../../contracts/errors/failureMessage';
import { nowText } from '../../../contracts/values/stamps';
import { type Message, noMessage, type Tone } from '../../ui/Tone';

export interface LogLine {
  readonly id: number;
  readonly time: string;
  readonly message: Message;
  /** Whether it is still true; without it, it always is. */
  holds?(): boolean;
}

interface ProgressState {
  readonly message: Message;
  /** Newest first. */
  readonly log: readonly LogLine[];
}

/** The answers to what the user does, and the log of the last run. A run goes on while its page is hidden. */
export class PackageProgress {
  private readonly store = createStore<ProgressState>(() => ({ message: noMessage, log: [] }));

  private reportFailure?: Message;
  private refusal?: Message;

  getState = this.store.getState;
  subscribe = this.store.subscribe;

  /** A new run. What is still true of earlier ones stays. */
  begin = (): void =>
    this.store.setState(({ log }) => ({ log: log.filter(({ holds }) => holds?.()), message: noMessage }));

  tell = (text: string, tone: Tone = 'neutral'): void => this.store.setState({ message: { text, tone } });

  /** A step that passes by itself. */
  show = (text: string): void =>
    this.store.setState({ message: { text, tone: 'working', isAnnounced: true } });

  showFailure = (error: unknown): void => this.store.setState({ message: failureMessage(error) });

  /** Why a press sent nothing. */
  showRefusal = (error: unknown): void => {
    this.showFailure(error);
    this.refusal = this.getState().message;
  };

  /** What the press lacked may be there now. */
  forgetRefusal = (): void => {
    if (this.refusal === this.getState().message) this.store.setState({ message: noMessage });
  };

  /** Of the report files; null takes back what was said of them. */
  showReportFailure = (error: unknown): void => {
    if (error) this.showFailure(error);
    else if (this.reportFailure === this.getState().message) this.store.setState({ message: noMessage });
    this.reportFailure = error ? this.getState().message : undefined;
  };

  /** For what becomes of the orders, which screen readers hear of on every page. */
  log = (text: string, tone: Tone, holds?: () => boolean): void =>
    this.store.setState(({ log }) => {
      const message: Message = { text, tone, isAnnounced: true };
      return { log: [{ id: (log[0]?.id ?? 0) + 1, time: nowText(), message, holds }, ...log] };
    });
}
