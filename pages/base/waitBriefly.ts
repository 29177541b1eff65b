import { withTimeout } from './withTimeout';

/** Waits for a step, but a minute at most: one that saves pictures over a slow line goes on beside the next. */
export const waitBriefly = (step: Promise<unknown>): Promise<unknown> =>
  withTimeout(60_000, step).catch(() => {});
