import type { MessageReason } from './Message';

/** An error whose message is written for the user and is shown unchanged. */
export class WordedError extends Error {
  readonly reason: MessageReason;

  constructor(message = '', options: ErrorOptions & { reason?: MessageReason } = {}) {
    const { reason = 'refused', ...rest } = options;
    super(message, rest);
    this.reason = reason;
  }
}
