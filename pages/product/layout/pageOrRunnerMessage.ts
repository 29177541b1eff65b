import type { Message } from '../../ui/Tone';

/** The page's own message, else the runner's. That an order wasn't sent goes before the success of another. */
export const pageOrRunnerMessage = (own: Message, { message }: { message: Message }): Message =>
  own.text && !(own.tone === 'success' && message.reason === 'outdated') ? own : message;
