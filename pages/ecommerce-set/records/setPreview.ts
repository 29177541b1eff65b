import { isSetMode, type SetMode } from '../../../contracts/ecommerce-set/setModes';
import { isEcommerceSetCount } from '../../../contracts/legacy/ecommerceSetBodies';
import { asPlainObject, record } from '../../../contracts/values/records';
import type { GenerationTask } from '../../tasks/records/GenerationTask';
import type { SetItemResults } from '../replies/mapSetItemResults';
import { childrenOf, hasEnded, imageNumberOf, parentIdOf, setChildResult } from './setRecords';

export interface SetResultSpec {
  count: number;
  mode: SetMode;
  format: string;
  resolution: string;
}

/** Earlier versions stored the redo of one image as a set of its own that carries this. It is only read. */
interface EcommerceSetPreview {
  version: 1;
  /** The image that this record stands for. */
  index: number;
  results: SetItemResults;
  groupId?: string;
  sequence?: number;
  spec: SetResultSpec;
}

function isResultEntry([key, value]: [string, unknown]): boolean {
  const { status, url = '' } = asPlainObject(value);
  return (
    /^(?:[1-9]|1[0-2])$/.test(key) &&
    ['queued', 'running', 'succeeded', 'failed'].some((word) => word === status) &&
    typeof url === 'string'
  );
}

function isSetPreview(value: unknown): value is EcommerceSetPreview {
  const { version, index, results, groupId, sequence = 1, spec } = asPlainObject(value);
  const { count, mode, format, resolution } = asPlainObject(spec);
  const entries = record(results);
  return (
    version === 1 &&
    isEcommerceSetCount(index) &&
    entries !== null &&
    Object.entries(entries).every(isResultEntry) &&
    (groupId === undefined || (typeof groupId === 'string' && groupId !== '')) &&
    Number.isSafeInteger(sequence) &&
    Number(sequence) >= 1 &&
    isEcommerceSetCount(count) &&
    isSetMode(mode) &&
    (format === 'png' || format === 'jpeg') &&
    typeof resolution === 'string'
  );
}

export function readSetPreview(task: GenerationTask | undefined): EcommerceSetPreview | null {
  try {
    const preview: unknown = JSON.parse(task?.details?.ecommerceRegenerationPreview ?? 'null');
    return isSetPreview(preview) ? preview : null;
  } catch {
    return null;
  }
}

/** The id under which a set, its children and its stored redos belong together. */
export function setGroupOf(task: GenerationTask, records: readonly GenerationTask[]): string {
  const preview = readSetPreview(task);
  const parentId = parentIdOf(task);
  if (preview || !parentId) return preview?.groupId ?? task.id;
  return readSetPreview(records.find(({ id }) => id === parentId))?.groupId ?? parentId;
}

/** The results of a group, with each redo laid over the image it replaces. Null when the group has no preview. */
export function mergeSetPreviewGroup(
  task: GenerationTask,
  records: readonly GenerationTask[],
): { results: SetItemResults; spec: SetResultSpec } | null {
  const group = setGroupOf(task, records);
  const members = records
    .flatMap((member) => {
      const preview = readSetPreview(member);
      return preview && setGroupOf(member, records) === group ? [{ id: member.id, preview }] : [];
    })
    .sort((a, b) => (a.preview.sequence ?? 0) - (b.preview.sequence ?? 0));
  const base = readSetPreview(task) ?? members[0]?.preview;
  if (!base) return null;
  const results = { ...base.results };
  for (const child of childrenOf(group, records).filter(imageNumberOf)) {
    results[imageNumberOf(child)] = setChildResult(child);
  }
  for (const { id, preview } of members) {
    const result = setChildResult(childrenOf(id, records)[0]);
    results[preview.index] = { ...result, url: result.url ?? results[preview.index]?.url };
  }
  return { results, spec: base.spec };
}

/** The first legacy request of a stored redo that has not ended. */
export const findUnfinishedPreviewChild = (records: readonly GenerationTask[]): GenerationTask | undefined =>
  records
    .filter(readSetPreview)
    .flatMap(({ id }) => childrenOf(id, records).slice(0, 1))
    .find((child) => child.regenerateRequest?.submitMethod === 'generation' && !hasEnded(child));
