import { machine } from './machine';

/** Replaces `node:timers/promises` in the practice service. */
export const setTimeout = (milliseconds: number): Promise<void> => machine.waitAtService(milliseconds);
