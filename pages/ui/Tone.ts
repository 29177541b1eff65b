/** What a message or a mark says about its subject. Every tone has a sign and a colour; the words come from the writer. */
export type Tone = 'neutral' | 'working' | 'success' | 'warning' | 'error';

/** A message with the tone that its writer gives it. An empty text shows nothing. */
export interface Message {
  readonly text: string;
  readonly tone: Tone;
}

export const noMessage: Message = { text: '', tone: 'neutral' };
