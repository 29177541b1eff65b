/*
 * Writes an outfit event to the API debug log if all its fields fit strict patterns, and otherwise
 * drops it without an error. The entry is built from the checked values alone, so extra fields
 * never reach the log.
 */
import type { OutfitDiagnosticEvent } from '../../contracts/bridge/cloudChannels';
import { record } from '../../contracts/values/records';
import { appendApiDebug, type LogOwner } from './diagnosticLog';

/** Logs one step of an outfit batch, if it holds nothing but known words and ids. */
export async function logOutfitEvent(owner: LogOwner, event: OutfitDiagnosticEvent): Promise<void> {
  const fields = record(event);
  if (!fields) return;
  const text = (name: string) => String(fields[name] || '');
  const requestId = text('requestId');
  const model = text('model');
  const phase = text('phase');
  // A missing status becomes NaN and is rejected, but null becomes 0 and passes.
  const status = Number(fields.status);
  const code = text('code');
  const isValid =
    /^[\w.-]{1,120}$/.test(requestId) &&
    /^image_\w{1,64}$/i.test(model) &&
    /^(?:submit|query|save|lookup)$/.test(phase) &&
    Number.isInteger(status) &&
    status >= 0 &&
    status <= 599 &&
    /^[\w-]{1,48}$/.test(code);
  if (!isValid) return;
  const time = new Date().toISOString();
  await appendApiDebug(owner, { time, event: 'outfit', requestId, model, phase, status, code });
}
