import type { Message } from '../../contracts/errors/Message';

export type { Message, MessageReason, Tone } from '../../contracts/errors/Message';

export const noMessage: Message = { text: '', tone: 'neutral' };
