import { Readable } from 'node:stream';
import { setTimeout as wait } from 'node:timers/promises';
import type { Scenario } from './Scenario';

/** A result's bytes come as a trickle: 4 KB ten times a second. */
export const slowResult: Scenario = {
  on: ['result'],
  bytes: (file) =>
    Readable.from(
      (async function* trickle() {
        for await (const chunk of file) {
          for (let from = 0; from < chunk.length; from += 4096) {
            yield chunk.subarray(from, from + 4096);
            await wait(100, undefined, { ref: false });
          }
        }
      })(),
    ),
};
