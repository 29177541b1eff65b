import { appendApiDebug, type LogOwner } from '../cloud/diagnosticLog';

interface LocalStep {
  path: string;
  ok: boolean;
  status: number;
  statusText: string;
  /** Goes into the log as JSON text. */
  response: Record<string, unknown>;
}

/** Work on this computer stands in the diagnostic log beside the calls, in the same form. */
export const logLocalStep = (owner: LogOwner, { response, ...step }: LocalStep): Promise<void> =>
  appendApiDebug(owner, {
    time: new Date().toISOString(),
    method: 'LOCAL',
    ...step,
    response: JSON.stringify(response),
  });
