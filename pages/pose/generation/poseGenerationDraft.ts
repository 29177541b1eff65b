/*
 * Holds the shape of a pose generation draft, the values derived from it, and its storage as JSON,
 * one entry per business mode. Loading checks each part before use and brings versions 1 and 2
 * into the current shape; saving writes version 3. Changes return new drafts, so emptyDraft can be
 * handed out again and again. A draft that can't be read is refused rather than replaced by an
 * empty one, which keeps the stored data in place.
 */
import { UserRefusal } from '../../../contracts/errors/customerMessage';
import {
  isExtraReferenceKey,
  type PoseReferenceSlot,
  poseReferenceUsages,
} from '../../../contracts/pose/poseReferences';
import type { BusinessMode } from '../../../contracts/values/businessMode';
import {
  type ImageModelId,
  isOrdinaryImageModel,
  validateOrdinaryModelSelection,
} from '../../../contracts/values/imageModels';
import { scopedStorageKey } from '../../base/accountScope';
import { surroundings } from '../../base/surroundings';
import { writeVerified } from '../../base/writeVerified';
import { indexPoses, type PoseMode, type PosePoolEntry } from './assignPoses';
import type { RoundPlace } from './poseRound';

export interface NamedAsset {
  assetId: string;
  name: string;
}

export interface PoseGenerationSettings {
  model: ImageModelId;
  resolution: string;
  ratio: string;
  prompt: string;
  mode: PoseMode;
  count: number;
  /** Absent for the default layout. */
  referenceLayout?: PoseReferenceSlot[];
  avoidRepeatedPoses?: boolean;
}

export interface PoseGenerationDraft {
  model: NamedAsset | null;
  background: NamedAsset | null;
  garments: (NamedAsset & { count: number })[];
  pool: PosePoolEntry[];
  /**
   * Keys of poses that count as used when no round is stored. Absent differs from empty: only an
   * absent list lets the recent tasks fill in.
   */
  drawnPoseKeys?: string[];
  settings: PoseGenerationSettings;
}

/**
 * Holds for the whole layout, the model, garment and pose slots included, not just for the extras.
 */
export const MAX_POSE_REFERENCES = 9;

const POSE_GENERATION_DEFAULT_SETTINGS: PoseGenerationSettings = {
  model: 'image_gpt_2_5',
  resolution: '1K',
  ratio: '3:4',
  prompt: '',
  mode: 'random',
  count: 1,
};

export const emptyDraft: PoseGenerationDraft = {
  model: null,
  background: null,
  garments: [],
  pool: [],
  settings: POSE_GENERATION_DEFAULT_SETTINGS,
};

export const layoutOf = ({ settings, background }: PoseGenerationDraft) =>
  poseReferenceUsages(settings.referenceLayout, Boolean(background));
export const totalOf = ({ garments }: PoseGenerationDraft) =>
  garments.reduce((sum, { count }) => sum + count, 0);
/**
 * Gives "a1" for "extra:a1" and an empty string for other slots, which callers take as no asset.
 */
export const extraAssetId = (key: string): string =>
  isExtraReferenceKey(key) ? key.slice('extra:'.length) : '';
/**
 * A model or background that is null adds nothing. An image used in two roles is listed twice.
 */
export const assetIdsOf = (draft: PoseGenerationDraft): string[] => [
  ...[draft.model, draft.background, ...draft.garments].flatMap((item) => item?.assetId ?? []),
  ...layoutOf(draft).flatMap(({ key }) => extraAssetId(key) || []),
];
/**
 * Random mode draws in any case. Sequence mode draws too unless avoidRepeatedPoses is explicitly
 * false, so drafts without that field avoid repeats.
 */
export const drawsPoses = ({ mode, avoidRepeatedPoses }: PoseGenerationSettings) =>
  mode === 'random' || avoidRepeatedPoses !== false;

/**
 * A cursor is required only of random drafts that allow repeats and carry drawnPoseKeys; a stored
 * round without one then restarts from those keys.
 */
export const roundPlaceOf = (
  businessMode: BusinessMode,
  { settings, drawnPoseKeys }: PoseGenerationDraft,
  recentKeys: () => string[] = () => [],
): RoundPlace => ({
  businessMode,
  // The draft's own list wins even when it is empty. Without it, sequence mode starts with nothing
  // used.
  seedKeys: () => drawnPoseKeys ?? (settings.mode === 'random' ? recentKeys() : []),
  requireCursor:
    settings.mode === 'random' && settings.avoidRepeatedPoses === false && Boolean(drawnPoseKeys),
});

/**
 * Replaces the pool, one entry per pose key, and drops drawn keys that the new pool no longer has.
 * With drawn keys a, a, b and a pool of a and c, just a remains.
 */
export function withPool(draft: PoseGenerationDraft, poses: readonly PosePoolEntry[]): PoseGenerationDraft {
  if (poses.length > 10_000) throw new UserRefusal('姿势库条目信息无效');
  const index = indexPoses(poses);
  const keys = draft.drawnPoseKeys;
  return {
    ...draft,
    pool: [...index.values()],
    drawnPoseKeys: Array.isArray(keys) ? [...new Set(keys)].filter((key) => index.has(key)) : undefined,
  };
}

const draftKey = (businessMode: BusinessMode) =>
  scopedStorageKey(`orvx.pose_generation.workspace.v1:${businessMode}`);
const isNamed = (item: NamedAsset | undefined) =>
  typeof item?.assetId === 'string' && item.assetId.trim() !== '' && typeof item.name === 'string';
/**
 * A garment may have a count of 0, which keeps it in the draft without pictures; the count in the
 * settings starts at 1.
 */
const isCount = (count: number, least = 0) => Number.isInteger(count) && count >= least && count <= 100;
/**
 * Asset ids must be unique, since garments are looked up by id and a second entry would never be
 * found.
 */
const isCountedList = (list: PoseGenerationDraft['garments']) =>
  Array.isArray(list) &&
  list.length <= 100 &&
  list.every((item) => isNamed(item) && isCount(item.count)) &&
  new Set(list.map(({ assetId }) => assetId)).size === list.length;

/**
 * Resolution, ratio and layout aren't covered here; loading checks them in separate steps.
 */
const areSettingsValid = (settings: PoseGenerationSettings | undefined) =>
  isOrdinaryImageModel(settings?.model) &&
  typeof settings.prompt === 'string' &&
  ['random', 'sequence'].includes(settings.mode) &&
  isCount(settings.count, 1);

export function assertValidSettings(settings: PoseGenerationSettings): void {
  if (!areSettingsValid(settings)) throw new UserRefusal('请选择有效的模型、模式和 1–100 张图片');
}

/** Sets the count of one garment, or of all without an id. */
export function withGarmentCount(
  draft: PoseGenerationDraft,
  count: number,
  id?: string,
): PoseGenerationDraft {
  // Without an id every garment is chosen, and an empty list is then no error. An id that no
  // garment has is refused.
  const isChosen = ({ assetId }: NamedAsset) => id === undefined || assetId === id;
  if (!isCount(count) || (id !== undefined && !draft.garments.some(isChosen)))
    throw new UserRefusal('每套服装的生成数量须为 0–100 的整数');
  return { ...draft, garments: draft.garments.map((each) => (isChosen(each) ? { ...each, count } : each)) };
}

function parsed(text: string) {
  try {
    // The text "null" is valid JSON, and destructuring its value would throw a TypeError instead
    // of the refusal below.
    return JSON.parse(text) ?? {};
  } catch {
    // An empty object has no version, so broken text ends in the refusal of the loader and isn't
    // mistaken for a missing draft.
    return {};
  }
}

/** Throws for a draft that can't be read. Versions 1 and 2 held people in place of a model and garments. */
export function loadPoseGenerationDraft(businessMode: BusinessMode): {
  draft: PoseGenerationDraft;
  isOld?: boolean;
} {
  const text = surroundings.storage.getItem(draftKey(businessMode));
  if (!text) return { draft: emptyDraft };
  const stored = parsed(text);
  const { version, settings, pool, person, background = null, drawnPoseKeys } = stored;
  // Version 1 must state its person, if only as null; a missing field counts as unreadable.
  const isReadable =
    [1, 2, 3].includes(version) &&
    areSettingsValid(settings) &&
    Array.isArray(pool) &&
    (version !== 1 || person === null || isNamed(person));
  if (!isReadable) throw new UserRefusal('工作区草稿格式无法读取，请保留原数据并联系支持');
  validateOrdinaryModelSelection(settings.model, settings.resolution, settings.ratio);
  if (background !== null && !isNamed(background)) throw new UserRefusal('草稿的背景图信息无法读取');
  // The result is dropped: the call is here so that a layout it rejects fails on loading.
  poseReferenceUsages(settings.referenceLayout, Boolean(background));
  const isOld = version < 3;
  if (version === 2 && !isCountedList(stored.people))
    throw new UserRefusal('旧人物图片草稿无法读取，请保留原数据');
  // Old drafts start without garments. Version 2 keeps the first of its people as the model, or
  // null for an empty list, and drops the others.
  const { model, garments } = isOld
    ? { model: version === 1 ? person : (stored.people[0] ?? null), garments: [] }
    : stored;
  if ((model !== null && !isNamed(model)) || !isCountedList(garments))
    throw new UserRefusal('模特或服装数量草稿无法读取，请保留原数据');
  // Only the fields named here are carried over, so leftovers of old versions, such as people,
  // vanish with the next save.
  return { draft: withPool({ model, background, garments, pool, drawnPoseKeys, settings }, pool), isOld };
}

/**
 * The draft is spread after the version, so a version field in it would win; drafts from the
 * loader have none.
 */
export const savePoseGenerationDraft = (businessMode: BusinessMode, draft: PoseGenerationDraft): void =>
  writeVerified(
    draftKey(businessMode),
    JSON.stringify({ version: 3, ...draft }),
    '工作区草稿无法保存，请检查本地存储；尚未提交生成',
  );
