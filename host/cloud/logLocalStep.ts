import { appendApiDebug, type LogOwner } from './diagnosticLog';

export interface LocalStep {
  path: string;
  ok: boolean;
  status: number;
  statusText: string;
  /** Fields go into the log as JSON text. */
  response: string | Record<string, unknown>;
}

/** Logs a local operation in the same form as a service call. */
export const logLocalStep = (owner: LogOwner, { response, ...step }: LocalStep): Promise<void> =>
  appendApiDebug(owner, {
    time: new Date().toISOString(),
    method: 'LOCAL',
    ...step,
    response: typeof response === 'string' ? response : JSON.stringify(response),
  });
