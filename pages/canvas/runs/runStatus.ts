import type { CanvasRun } from '../../../contracts/canvas/CanvasDocument';
import { asPlainObject } from '../../../contracts/values/records';

const OPEN_STATUSES: readonly unknown[] = ['pending', 'running'];
const TERMINAL_STATUSES: readonly unknown[] = ['succeeded', 'failed', 'cancelled'];

export const isTerminalRun = (run: CanvasRun): boolean => TERMINAL_STATUSES.includes(run.status);

export function isValidRun(reply: unknown): reply is CanvasRun {
  const { run_id: id, status } = asPlainObject(reply);
  return typeof id === 'string' && id !== '' && [...OPEN_STATUSES, ...TERMINAL_STATUSES].includes(status);
}
