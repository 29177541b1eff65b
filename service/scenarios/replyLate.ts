import { setTimeout as wait } from 'node:timers/promises';
import type { Scenario } from './Scenario';

/** The request is carried out at once, but answered `value` seconds later. */
export const replyLate: Scenario = {
  on: ['submit'],
  async after(_answer, _call, value) {
    await wait(Number(value ?? 5) * 1000, undefined, { ref: false });
  },
};
