import { UserRefusal } from '../../../contracts/errors/customerMessage';
import { isNonBlankText } from '../../../contracts/values/fieldText';
import type { OutfitPoseGroups } from '../detection/groupPosesBySignature';

/** The most pictures in a batch, and the most garments or base photos in a workspace. */
export const OUTFIT_LIMIT = 100;
export const INVALID_QUANTITY = '每个颜色的生成数量须为0–100的整数';

export interface OutfitPair {
  id: string;
  garmentId: string;
  modelId: string;
  /** 2 and up, when the same garment and model are paired more than once. */
  variant?: number;
}

export interface OutfitAllocationInput {
  garments: readonly { id: string }[];
  models: readonly { id: string }[];
  quantities: Readonly<Record<string, number>>;
  /** By garment: the base photos of pictures that it has already, which the new ones avoid. */
  kept?: Readonly<Record<string, readonly string[]>>;
  avoidDuplicatePoses?: boolean;
  poseGroups?: OutfitPoseGroups;
  random?: () => number;
}

export const isOutfitQuantity = (value: unknown): value is number =>
  typeof value === 'number' && Number.isInteger(value) && value >= 0 && value <= OUTFIT_LIMIT;

export function outfitPairId(garmentId: string, modelId: string, variant?: number): string {
  if (!isNonBlankText(garmentId) || !isNonBlankText(modelId))
    throw new UserRefusal('服装和模特素材标识不能为空');
  if (variant === undefined) return JSON.stringify([garmentId, modelId]);
  if (!isOutfitQuantity(variant) || variant < 2) throw new UserRefusal('换装生成序号无效');
  return JSON.stringify([garmentId, modelId, variant]);
}

/** Throws what would stop an allocation. It needs no pose groups, so it can run before the slow detection. */
export function assertAllocatable({ garments, models, quantities }: OutfitAllocationInput): void {
  for (const list of [garments, models]) {
    const ids = new Set(list.map(({ id }) => id).filter(isNonBlankText));
    if (ids.size !== list.length) throw new UserRefusal('素材标识为空或重复');
  }
  const counts = garments.map(({ id }) => quantities[id] ?? 0);
  if (!counts.every(isOutfitQuantity)) throw new UserRefusal(INVALID_QUANTITY);
  const total = counts.reduce((sum, count) => sum + count, 0);
  if (total > OUTFIT_LIMIT) throw new UserRefusal('单批最多生成100张，请调整各颜色数量或分批生成');
  if (total > 0 && models.length === 0) throw new UserRefusal('请先添加至少一张模特图片');
}

function shuffled(ids: readonly string[], random: () => number): string[] {
  const order = [...ids];
  for (let i = order.length - 1; i > 0; i -= 1) {
    const j = Math.floor(random() * (i + 1));
    [order[i], order[j]] = [order[j] as string, order[i] as string];
  }
  return order;
}

class UseCounts extends Map<string, number> {
  of = (key: string): number => this.get(key) ?? 0;
  add = (key: string): void => void this.set(key, this.of(key) + 1);
}

/** Chooses a base photo for every picture. Too few photos or poses cause reuse and a warning, never fewer pairs. */
export function allocateOutfitPairs(input: OutfitAllocationInput): {
  pairs: OutfitPair[];
  warnings: string[];
} {
  assertAllocatable(input);
  const { garments, models, quantities, kept = {}, avoidDuplicatePoses, poseGroups = {} } = input;
  const { random = Math.random } = input;
  const order = shuffled(
    models.map(({ id }) => id),
    random,
  );
  const poseName = (id: string) =>
    poseGroups[id]?.status === 'unrecognized' ? '' : poseGroups[id]?.group.trim();
  const poseOf = (id: string) => (poseName(id) ? `pose:${poseName(id)}` : `image:${id}`);
  const pairs: OutfitPair[] = [];
  const warnings: string[] = [];

  const unrecognized = order.filter((id) => !poseName(id)).length;
  if (avoidDuplicatePoses && unrecognized > 0) {
    warnings.push(
      `${unrecognized}张模特图未识别出可靠姿势，暂按独立图片参与；可手动设置姿势组，不能保证这些图片的姿势不重复。`,
    );
  }

  const batchUses = new UseCounts();
  for (const [index, { id: garmentId }] of garments.entries()) {
    const keptModels = kept[garmentId] ?? [];
    const quantity = keptModels.length + (quantities[garmentId] ?? 0);
    const modelUses = new UseCounts();
    const poseUses = new UseCounts();
    const compare = (a: string, b: string) =>
      (avoidDuplicatePoses ? poseUses.of(poseOf(a)) - poseUses.of(poseOf(b)) : 0) ||
      modelUses.of(a) - modelUses.of(b) ||
      batchUses.of(a) - batchUses.of(b);

    const use = (modelId: string) => {
      batchUses.add(modelId);
      modelUses.add(modelId);
      poseUses.add(poseOf(modelId));
    };
    keptModels.forEach(use);
    for (let slot = keptModels.length; slot < quantity; slot += 1) {
      const unused = [batchUses, modelUses].map((uses) => order.filter((id) => !uses.has(id)));
      const candidates = unused.find((ids) => ids.length > 0) ?? order;
      const modelId = candidates.reduce((best, next) => (compare(next, best) < 0 ? next : best));
      const variant = modelUses.has(modelId) ? modelUses.of(modelId) + 1 : undefined;
      pairs.push({
        id: outfitPairId(garmentId, modelId, variant),
        garmentId,
        modelId,
        ...(variant && { variant }),
      });
      use(modelId);
    }

    if (quantity > modelUses.size) {
      warnings.push(
        `第${index + 1}个颜色需要${quantity}张，可用模特${models.length}张；其中${quantity - modelUses.size}张轮换复用模特，仍按填写数量生成。`,
      );
    }
    if (avoidDuplicatePoses && quantity > poseUses.size) {
      warnings.push(
        `第${index + 1}个颜色可用姿势组不足，${quantity - poseUses.size}张会轮换复用姿势；可补充模特或调整数量。`,
      );
    }
  }
  return { pairs, warnings };
}
