import { UserRefusal } from '../../../contracts/errors/customerMessage';
import { makeClientRequestId } from '../../base/requestIds';
import type { LocalAssetItem } from '../../library/localAssets';
import { INVALID_QUANTITY, isOutfitQuantity, OUTFIT_LIMIT } from './allocateOutfitPairs';
import type { MaterialKind, OutfitChanges, OutfitState } from './OutfitState';

export const NEEDS_ALLOCATION: OutfitChanges = {
  allocationDirty: true,
  allocationMode: 'auto',
  allocationWarnings: [],
};

export const newBatchId = (): string => makeClientRequestId('outfit-batch');

/** The same object when it has no such value. */
const without = <Value>(values: Readonly<Record<string, Value>>, id: string) =>
  id in values ? Object.fromEntries(Object.entries(values).filter(([key]) => key !== id)) : values;

export function assertRoomFor(state: OutfitState, kind: MaterialKind, count: number): void {
  if (kind === 'face') {
    if (count !== 1) throw new UserRefusal('请选择一张指定脸参考图');
  } else if ((kind === 'garment' ? state.garments : state.models).length + count > OUTFIT_LIMIT) {
    throw new UserRefusal('服装和模特分别最多添加 100 张，请分批整理');
  }
}

export function withMaterial(state: OutfitState, kind: MaterialKind, asset: LocalAssetItem): OutfitChanges {
  if (asset.kind !== 'image') throw new UserRefusal('批量换装只接受图片素材');
  const id = `${kind}:${asset.id}`;
  const material = { id, assetId: asset.id, name: asset.originalFileName || asset.name, kind, asset };
  const { garments, models, allocationMode, allocationDirty } = state;
  if (kind === 'face') return { face: material, missingFace: null, allocationBatchId: newBatchId() };
  if ([...garments, ...models].some((other) => other.id === id)) return {};
  if (kind === 'model') {
    return { models: [...models, material], allocationDirty: allocationDirty || allocationMode === 'auto' };
  }
  const keepsPairs = allocationMode === 'manual' && state.pairs.length > 0;
  return {
    garments: [...garments, material],
    quantities: { ...state.quantities, [id]: keepsPairs ? 0 : 1 },
    allocationDirty: allocationDirty || !keepsPairs,
  };
}

export function withoutMaterial(state: OutfitState, kind: MaterialKind, id: string): OutfitChanges {
  // Boxes drawn by hand stay, for the next face.
  if (kind === 'face') return { face: null, missingFace: null, masks: {}, allocationBatchId: newBatchId() };
  const garments = state.garments.filter((garment) => garment.id !== id);
  const pairs = state.pairs.filter(({ garmentId, modelId }) => garmentId !== id && modelId !== id);
  const pairCounts = garments.map((garment) => [
    garment.id,
    pairs.filter((pair) => pair.garmentId === garment.id).length,
  ]);
  const isManual = state.allocationMode === 'manual';
  return {
    garments,
    models: state.models.filter((photo) => photo.id !== id),
    pairs,
    masks: without(state.masks, id),
    manualBoxes: without(state.manualBoxes, id),
    poseGroups: without(state.poseGroups, id),
    quantities: isManual ? Object.fromEntries(pairCounts) : without(state.quantities, id),
    allocationDirty: !isManual,
    allocationWarnings: [],
  };
}

export function withQuantity(
  { garments, quantities }: OutfitState,
  id: string,
  quantity: number,
): OutfitChanges {
  if (!garments.some((garment) => garment.id === id) || !isOutfitQuantity(quantity))
    throw new UserRefusal(INVALID_QUANTITY);
  return { ...NEEDS_ALLOCATION, quantities: { ...quantities, [id]: quantity } };
}

export function withAllQuantities({ garments }: OutfitState, quantity: number): OutfitChanges {
  if (!isOutfitQuantity(quantity)) throw new UserRefusal('每件衣服的生成数量须为0–100的整数');
  return { ...NEEDS_ALLOCATION, quantities: Object.fromEntries(garments.map(({ id }) => [id, quantity])) };
}
