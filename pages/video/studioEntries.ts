import type { VideoCapability } from '../../contracts/video/videoCapabilities';

/** Stored drafts and links may still name an entry by a former name. */
const FORMER_ENTRIES = new Map([
  ['ai_script', 'general'],
  ['jimeng_30_720', 'general'],
  ['motion_copy_2', 'motion_transfer'],
  ['replace', 'replace_person'],
  ['replace_face', 'replace_person'],
  ['replace_product', 'replace_person'],
]);

export const defaultReplaceMode = 'person_replace';
export const replaceTaskLabel = '视频换人';

/** No entry starts with a model: it is chosen once the service's capabilities have loaded. */
export const initialStudioModel = (_entry: string): string => '';

export const normalizeStudioEntry = (entry: string): string => FORMER_ENTRIES.get(entry) ?? entry;

export const isGeneralStudioEntry = (entry: string): boolean =>
  entry === 'general' || entry === 'jimeng_30_720';

export const isMotionTransferEntry = (entry: string): boolean =>
  normalizeStudioEntry(entry) === 'motion_transfer';

/** An exact match of any id, in the order of the ids, wins over a model that only contains one. */
export function findCapabilityByModel(
  capabilities: readonly VideoCapability[],
  ids: readonly string[],
  enabledOnly = false,
): VideoCapability | null {
  const usable = capabilities.filter(({ enabled }) => !enabledOnly || enabled !== false);
  const exact = ids.map((id) => usable.find(({ model }) => model === id)).find(Boolean);
  return (
    exact ??
    usable.find(({ model }) => typeof model === 'string' && ids.some((id) => model.includes(id))) ??
    null
  );
}
