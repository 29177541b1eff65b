import { type PlainRecord, record, recordsIn } from '../../../contracts/values/records';
import type { GenerationTask } from './GenerationTask';

const TEXTS = (
  'id taskId storageAccountScope businessMode page workspace title status message reason operator outputDir estimatedPoints ' +
  'chargedPoints selectedClientModel targetOutputSize generationBatchId createdAt updatedAt'
).split(' ');
const TEXT_LISTS = ['resultImages', 'generationOriginalResultImages', 'generationPreparedResultImages'];

const asText = (value: unknown): string | undefined =>
  typeof value === 'string' || Number.isFinite(value) ? String(value) : undefined;

const asTexts = (value: unknown): string[] | undefined =>
  Array.isArray(value) ? value.filter((item) => typeof item === 'string') : undefined;

/** The named fields, each as it can be read. */
const fieldsAs = (source: PlainRecord, names: readonly string[], read: (value: unknown) => unknown) =>
  Object.fromEntries(names.map((name) => [name, read(source[name])]));

/**
 * A request's record as it stands in storage, or null when it names none. An older version of the client may have
 * written it, or a failing disk: a field that can't be read is left out, so that it doesn't cost the user the whole list.
 */
export function readStoredTask(stored: PlainRecord): GenerationTask | null {
  const details = record(stored.details);
  const request = record(stored.regenerateRequest);
  const task: PlainRecord = {
    ...stored,
    ...fieldsAs(stored, TEXTS, asText),
    ...fieldsAs(stored, TEXT_LISTS, asTexts),
    details: details ? fieldsAs(details, Object.keys(details), asText) : undefined,
    runtimeLogs: Array.isArray(stored.runtimeLogs) ? recordsIn(stored.runtimeLogs) : undefined,
    regenerateRequest: record(request?.payload) ? request : undefined,
  };
  return task.id && task.businessMode && task.workspace ? (task as unknown as GenerationTask) : null;
}
