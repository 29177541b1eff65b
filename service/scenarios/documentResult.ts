import { Readable } from 'node:stream';
import type { Scenario } from './Scenario';

/** The address of a result answers 200 with an error document in place of the file. */
export const documentResult: Scenario = {
  on: ['result'],
  bytes(file, size) {
    file.destroy();
    return Readable.from([Buffer.from('{"code":500,"message":"busy"}'.padEnd(size))]);
  },
};
