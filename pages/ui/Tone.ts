/** The kind of a message or status mark. Each tone has an icon and a colour. */
export type Tone = 'neutral' | 'working' | 'success' | 'warning' | 'error';

/** An empty text shows nothing. */
export interface Message {
  readonly text: string;
  readonly tone: Tone;
}

export const noMessage: Message = { text: '', tone: 'neutral' };
