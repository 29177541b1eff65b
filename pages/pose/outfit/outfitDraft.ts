import { UserRefusal } from '../../../contracts/errors/customerMessage';
import { isOrdinaryImageModel, validateOrdinaryModelSelection } from '../../../contracts/values/imageModels';
import { legacyGpt2KSizes } from '../../../contracts/values/pixelSizes';
import { asPlainObject, type PlainRecord, record } from '../../../contracts/values/records';
import type { LocalAssetItem } from '../../library/localAssets';
import { type FaceBox, isValidFaceBox } from '../detection/faceBoxes';
import type { OutfitPoseGroup } from '../detection/groupPosesBySignature';
import { isOutfitQuantity, OUTFIT_LIMIT, type OutfitPair, outfitPairId } from './allocateOutfitPairs';
import type { OutfitSettings } from './buildOutfitTaskDraft';
import type { OutfitChanges, OutfitState, StoredMaterial } from './OutfitState';

/** Drafts of earlier versions lack the optional fields. */
interface OutfitWorkspaceDraft {
  manualFaceBoxes?: unknown;
  version: 1;
  materials: StoredMaterial[];
  pairs: readonly (OutfitPair | null)[];
  settings: Omit<OutfitSettings, 'model'> & Partial<OutfitSettings>;
  quantities?: Record<string, number>;
  avoidDuplicatePoses?: boolean;
  poseGroups?: Record<string, OutfitPoseGroup>;
  allocationDirty?: boolean;
  allocationMode?: OutfitState['allocationMode'];
  allocationBatchId?: string;
}

export function outfitDraftText(state: OutfitState): string {
  const face = state.face ?? state.missingFace;
  const materials = [...state.garments, ...state.models, ...(face ? [face] : [])];
  return JSON.stringify({
    manualFaceBoxes: state.manualBoxes,
    version: 1,
    materials: materials.map(({ id, assetId, name, kind }) => ({ id, assetId, name, kind })),
    pairs: state.pairs,
    settings: state.settings,
    quantities: state.quantities,
    avoidDuplicatePoses: state.avoidDuplicatePoses,
    poseGroups: state.poseGroups,
    allocationDirty: state.allocationDirty,
    allocationMode: state.allocationMode,
    allocationBatchId: state.allocationBatchId,
  } satisfies OutfitWorkspaceDraft);
}

const isText = (value: unknown, most = Infinity): value is string =>
  typeof value === 'string' && value.length <= most;
const isOneOf = (value: unknown, ...allowed: unknown[]) => allowed.includes(value);

const isListWithDistinctIds = (list: unknown, most: number): list is unknown[] =>
  Array.isArray(list) && list.length <= most && new Set(list.map((entry) => entry?.id)).size === list.length;

function isAbsentOrMapOf(value: unknown, isEntry: (entry: unknown) => boolean): boolean {
  const entries = Object.values(asPlainObject(value));
  return (
    value === undefined ||
    (record(value) !== null && entries.length <= OUTFIT_LIMIT && entries.every(isEntry))
  );
}

function isMaterial({ id, assetId, name, kind }: PlainRecord): boolean {
  return (
    isOneOf(kind, 'garment', 'model', 'face') &&
    isText(assetId) &&
    isText(name) &&
    id === `${kind}:${assetId}`
  );
}

function hasReadableContent({ version, materials, pairs, settings }: PlainRecord): boolean {
  const { model = 'image_gpt_2_5', resolution, ratio, requirements } = asPlainObject(settings);
  return (
    version === 1 &&
    isListWithDistinctIds(materials, 2 * OUTFIT_LIMIT + 1) &&
    materials.map(asPlainObject).every(isMaterial) &&
    materials.filter((entry) => asPlainObject(entry).kind === 'face').length <= 1 &&
    isListWithDistinctIds(pairs, OUTFIT_LIMIT) &&
    isOrdinaryImageModel(model) &&
    isOneOf(resolution, '1K', '2K', '4K') &&
    isText(ratio) &&
    isText(requirements)
  );
}

function hasReadableAllocation(draft: OutfitWorkspaceDraft): boolean {
  const isPoseGroup = (entry: unknown) => {
    const { group, status } = asPlainObject(entry);
    return isText(group, 80) && isOneOf(status, 'detected', 'manual', 'unrecognized');
  };
  return (
    isAbsentOrMapOf(draft.quantities, isOutfitQuantity) &&
    isOneOf(draft.avoidDuplicatePoses, undefined, true, false) &&
    isOneOf(draft.allocationDirty, undefined, true, false) &&
    isOneOf(draft.allocationMode, undefined, 'auto', 'manual') &&
    (draft.allocationBatchId === undefined || isText(draft.allocationBatchId, 200)) &&
    isAbsentOrMapOf(draft.poseGroups, isPoseGroup)
  );
}

function parseDraft(text: string): OutfitWorkspaceDraft {
  try {
    const draft = JSON.parse(text);
    if (hasReadableContent(draft)) return draft;
  } catch {
    // Reported like any other unreadable draft.
  }
  throw new UserRefusal('工作区草稿格式无法读取，请保留原数据并联系支持');
}

/** The state that a stored draft stands for, without the materials that have left the library. Throws if unreadable. */
export async function restoreOutfitDraft(
  text: string,
  findImages: (ids: string[]) => Promise<readonly LocalAssetItem[]>,
): Promise<OutfitChanges> {
  const draft = parseDraft(text);
  const { model = 'image_gpt_2_5', resolution, ratio, requirements } = draft.settings;
  const isOldTier = model === 'image_gpt' && resolution === '2K' && Object.hasOwn(legacyGpt2KSizes, ratio);
  const settings = { model, resolution: isOldTier ? '1K' : resolution, ratio, requirements };
  validateOrdinaryModelSelection(model, settings.resolution, ratio);
  if (!hasReadableAllocation(draft)) throw new UserRefusal('数量或姿势分组草稿格式无法读取，请保留原数据');

  const images = await findImages(draft.materials.map(({ assetId }) => assetId));
  const assets = new Map(images.map((asset) => [asset.id, asset]));
  const materials = draft.materials.flatMap((stored) => {
    const asset = assets.get(stored.assetId);
    return asset ? [{ ...stored, asset }] : [];
  });
  const face = materials.find(({ kind }) => kind === 'face') ?? null;
  const garments = materials.filter(({ kind }) => kind === 'garment');
  const models = materials.filter(({ kind }) => kind === 'model');
  const isGarment = (id: string) => garments.some((garment) => garment.id === id);
  const isModel = (id: string) => models.some((photo) => photo.id === id);

  const storedPairs = draft.pairs.filter((pair): pair is OutfitPair => Boolean(pair));
  const pairs = storedPairs.filter(
    ({ id, garmentId, modelId, variant }) =>
      id === outfitPairId(garmentId, modelId, variant) && isGarment(garmentId) && isModel(modelId),
  );
  const quantityOf = (id: string) =>
    draft.quantities?.[id] ??
    (draft.pairs.length > 0 ? storedPairs.filter((pair) => pair.garmentId === id).length : 1);
  const isDirty = draft.allocationDirty ?? (!draft.quantities && pairs.length === 0 && garments.length > 0);
  const keepsOldPairs = isDirty && !draft.allocationMode && pairs.length > 0;
  const manualBoxes = Object.entries(asPlainObject(draft.manualFaceBoxes)).filter(
    (entry): entry is [string, FaceBox[]] =>
      isModel(entry[0]) && Array.isArray(entry[1]) && entry[1].length > 0 && entry[1].every(isValidFaceBox),
  );
  const notice = [
    keepsOldPairs && '旧配对已保留；如需按新数量生成，请点重新分配。',
    materials.length < draft.materials.length && '部分素材已从资产库移除，请重新添加；已有任务仍可恢复',
    isOldTier && 'Vessa3.0新任务已切换为图片生成的1K档位；已有任务仍按原参数恢复。',
  ].find(Boolean);

  return {
    settings,
    face,
    missingFace: face ? null : (draft.materials.find(({ kind }) => kind === 'face') ?? null),
    garments,
    models,
    manualBoxes: Object.fromEntries(manualBoxes),
    pairs,
    quantities: Object.fromEntries(garments.map(({ id }) => [id, quantityOf(id)])),
    avoidDuplicatePoses: draft.avoidDuplicatePoses ?? false,
    allocationDirty: isDirty && !keepsOldPairs,
    allocationMode: draft.allocationMode ?? 'manual',
    allocationBatchId: draft.allocationBatchId ?? '',
    poseGroups: Object.fromEntries(Object.entries(draft.poseGroups ?? {}).filter(([id]) => isModel(id))),
    message: { text: notice || '', tone: 'warning' },
  };
}
