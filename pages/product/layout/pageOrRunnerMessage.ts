import type { Message } from '../../ui/Tone';

/** The page's own message, else the runner's. */
export const pageOrRunnerMessage = (own: Message, runner: { message: Message }): Message =>
  own.text ? own : runner.message;
