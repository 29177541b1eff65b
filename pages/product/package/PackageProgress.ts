import { createStore } from 'zustand/vanilla';
import { failureMessage } from '../../../contracts/errors/failureMessage';
import { nowText } from '../../../contracts/values/stamps';
import { type Message, noMessage, type Tone } from '../../ui/Tone';

const MAX_LOG_LINES = 80;

interface ProgressState {
  readonly message: Message;
  /** The message, when it is about requests that go on after their run. */
  readonly openRun?: Message;
  /** Newest first. */
  readonly log: readonly { readonly id: number; readonly text: string }[];
}

/** The status line, and the log of the last run. A run goes on while its page is hidden. */
export class PackageProgress {
  private readonly store = createStore<ProgressState>(() => ({ message: noMessage, log: [] }));

  private reportFailure?: Message;
  private refusal?: Message;

  getState = this.store.getState;
  subscribe = this.store.subscribe;

  /** A new run. */
  begin = (): void => this.store.setState({ log: [], message: noMessage });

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
  log = (text: string, tone: Tone, isOpen = false): void =>
    this.store.setState(({ log }) => {
      const message: Message = { text, tone, isAnnounced: true };
      const line = { id: (log[0]?.id ?? 0) + 1, text: `${nowText()}  ${text}` };
      return { message, openRun: isOpen ? message : undefined, log: [line, ...log].slice(0, MAX_LOG_LINES) };
    });
}
