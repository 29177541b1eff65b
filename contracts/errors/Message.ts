/** The kind of a message or status mark. Each tone has an icon and a colour. */
export type Tone = 'neutral' | 'working' | 'success' | 'warning' | 'error';

/** What a message is about. Code decides by this, and never by the words. */
export type MessageReason =
  /** The service can't do it at the moment. */
  | 'outage'
  | 'offline'
  | 'timeout'
  | 'busy'
  /** The points don't suffice. */
  | 'points'
  /** The login has ended. */
  | 'expired'
  /** It would be refused again. */
  | 'refused'
  /** Its form has changed before it was sent; nothing was charged. */
  | 'outdated'
  /** Its pictures are being made, or were finished a moment ago: it would pay for them twice. */
  | 'repeated'
  /** Files or page storage can't be read or written. */
  | 'storage'
  /** A request may have been accepted, and is looked up. */
  | 'unconfirmed'
  | 'cancelled'
  | 'other';

/** A sentence for the user, shown as it is. An empty text shows nothing. */
export interface Message {
  readonly text: string;
  readonly tone: Tone;
  readonly reason?: MessageReason;
  /** Its line isn't live: screen readers hear of it from `announce`, or needn't know. */
  readonly isAnnounced?: true;
}

/** A sentence that stands for a failure. */
export interface Wording {
  readonly text: string;
  readonly reason: MessageReason;
}
