import { Refusal } from '../http/refusals';
import type { Scenario } from './Scenario';

const refusalFor = { 429: 'tooOften', 500: 'internal', 502: 'noAnswer', 503: 'maintenance' } as const;

/** The service answers with the HTTP status `value`: 429, 500, 502 or 503. */
export const httpStatus: Scenario = {
  on: ['quote', 'submit', 'task', 'lookup'],
  before(_call, value) {
    throw new Refusal(refusalFor[Number(value) as keyof typeof refusalFor] ?? 'internal', 'scenario');
  },
};
