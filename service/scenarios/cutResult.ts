/*
 * Lets half of a file through, then fails the stream.
 */
import { Readable } from 'node:stream';
import type { Scenario } from './Scenario';

/** The connection breaks in the middle of a result. */
export const cutResult: Scenario = {
  on: ['result'],
  bytes: (file, size) =>
    Readable.from(
      (async function* half() {
        let left = Math.floor(size / 2);
        for await (const chunk of file) {
          yield chunk.subarray(0, left);
          // With size 10, a first chunk of 10 yields 5 bytes and leaves -5, which ends it.
          left -= chunk.length;
          if (left <= 0) throw new Error('cut by a scenario');
        }
      })(),
    ),
};
